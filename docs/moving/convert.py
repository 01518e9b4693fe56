"""Prints Prometheus' alert rules as a file for conf/provisioning/alerting.

convert.py PROMETHEUS.YML DATA_SOURCE_UID
"""

import glob
import hashlib
import os
import re
import sys

import yaml


class Texts(yaml.SafeLoader):  # Numbers stay as they are written.
    yaml_implicit_resolvers = {"<": yaml.SafeLoader.yaml_implicit_resolvers["<"]}


def read(file):
    with open(file, encoding="utf-8") as opened:
        return yaml.load(opened, Texts) or {}


def seconds(duration):
    units = {"s": 1, "m": 60, "h": 3600, "d": 86400}
    return sum(int(number) * units[unit] for number, unit in re.findall("([0-9]+)([smhd])", duration))


def expanded(template):
    """The template with the $value that it knows."""
    return "{{ with $values.A }}{{ $value := .Value }}" + template + "{{ end }}" if "{{" in template else template


def converted(rule, folder, labels):
    labels = labels | (rule.get("labels") or {})
    return {
        "uid": hashlib.sha1(f"{folder}/{rule['alert']}".encode()).hexdigest(),
        "title": rule["alert"],
        "for": rule.get("for", "0s"),
        # In labels, the console takes "$" for a variable of the environment, but not in annotations.
        "labels": {name: expanded(value).replace("$", "$$") for name, value in labels.items()},
        "annotations": {name: expanded(value) for name, value in (rule.get("annotations") or {}).items()},
        "condition": "B",
        "noDataState": "OK",
        "execErrState": "Error",
        "data": [
            {
                "refId": "A",
                "datasourceUid": sys.argv[2],
                "relativeTimeRange": {"from": 600, "to": 0},
                "model": {"expr": rule["expr"], "instant": True},
            },
            {  # Fires for each series, whatever its value.
                "refId": "B",
                "datasourceUid": "__expr__",
                "model": {"type": "math", "expression": "is_number($A) >= 0"},
            },
        ],
    }


settings = read(sys.argv[1])
common = settings.get("global") or {}
os.chdir(os.path.dirname(os.path.abspath(sys.argv[1])))
groups, titles = {}, set()
for file in sorted(sum(map(glob.glob, settings.get("rule_files") or []), [])):
    for group in read(file).get("groups") or []:
        interval = seconds(group.get("interval", common.get("evaluation_interval", "1m")))
        for rule in group.get("rules") or []:
            if "record" in rule:
                continue
            folder = os.path.splitext(os.path.basename(file))[0]
            while (folder, rule["alert"]) in titles:
                folder += " more"
            titles.add((folder, rule["alert"]))
            kept = {"name": group["name"], "folder": folder, "interval": f"{max(interval // 10, 1)}0s", "rules": []}
            rules = groups.setdefault((folder, group["name"]), kept)["rules"]
            rules.append(converted(rule, folder, common.get("external_labels") or {}))
print(yaml.safe_dump({"apiVersion": 1, "groups": list(groups.values())}, sort_keys=False, allow_unicode=True))

"""Prints Prometheus' alert rules as a file for conf/provisioning/alerting, and complains of what it has to leave out.

convert.py PROMETHEUS.YML DATA_SOURCE_UID
"""

import glob
import hashlib
import os
import re
import sys

import yaml

# Words that fail or find nothing in the console's templates.
FOREIGN = re.compile(
    r"{{[^}]*(?<![\"\w])(define|externalLabels|ExternalLabels|externalURL|ExternalURL|graphLink|now|parseDuration"
    r"|pathPrefix|query|stripDomain|stripPort|tableLink|toDuration|toTime|urlQueryEscape)\b"
)


class Texts(yaml.SafeLoader):  # Numbers stay as they are written, and null is an empty text.
    yaml_implicit_resolvers = {
        first: [(tag, form) for tag, form in resolvers if tag.endswith((":merge", ":null"))]
        for first, resolvers in yaml.SafeLoader.yaml_implicit_resolvers.items()
    }


Texts.add_constructor("tag:yaml.org,2002:null", lambda *_: "")


def read(file):
    with open(file, encoding="utf-8") as opened:
        return yaml.load(opened, Texts) or {}


def complain(place, complaint):
    print(f"{place}: {complaint}", file=sys.stderr)


def complain_of_unknown(place, settings, known):
    for name in sorted(settings.keys() - known):
        complain(place, f"{name} is left out")


def seconds(duration):
    units = {"ms": 0.001, "s": 1, "m": 60, "h": 3600, "d": 86400, "w": 604800, "y": 31536000}
    return sum(int(number) * units[unit] for number, unit in re.findall("([0-9]+)(ms|[smhdwy])", duration))


def words(folder):
    """Equal for names that the console takes for one folder, such as "node-exporter" and "Node exporter"."""
    return " ".join(re.findall(r"[^\W_]+", folder.casefold()))


def literal(text):
    """Everywhere but in annotations and queries, the console takes "$" for a variable of the environment."""
    return text.replace("$", "$$")


def expanded(place, templates):
    """The templates with the $labels and the $value that they know."""
    texts = {}
    for name, text in templates.items():
        if "{{" in text:
            # A label that a series doesn't have is empty, and not "<no value>".
            text = re.sub(r"(\$labels|\$?\.Labels)\.(\w+)(?=[^{]*}})", r'(index $labels "\2")', text)
            text = text.replace("$.Value", "$value")
            for word in FOREIGN.findall(text):
                complain(place, f"{word} doesn't work in {name}")
            text = "{{ with $values.A }}{{ $labels := .Labels }}{{ $value := .Value }}" + text + "{{ end }}"
        texts[name] = text
    return texts


def converted(place, rule, uid, labels):
    complain_of_unknown(place, rule, {"alert", "annotations", "expr", "for", "labels"})
    labels = expanded(place, labels | (rule.get("labels") or {}))
    return {
        "uid": uid,
        "title": literal(rule["alert"]),
        "for": rule.get("for") or "0s",
        "labels": {name: literal(text) for name, text in (common_labels | labels).items()},
        "annotations": expanded(place, rule.get("annotations") or {}),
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
complain_of_unknown(sys.argv[1], settings.get("alerting") or {}, {"alertmanagers"})
common = settings.get("global") or {}
common_labels = {"__name__": ""}  # In Prometheus, alerts don't have the metric's name.
for name, text in (common.get("external_labels") or {}).items():  # They are for alerts that don't have such labels.
    common_labels[name] = "{{ with $labels." + name + " }}{{ . }}{{ else }}" + text + "{{ end }}"

os.chdir(os.path.dirname(os.path.abspath(sys.argv[1])))
files = set()
for pattern in settings.get("rule_files") or []:
    found = glob.glob(pattern.replace("[^", "[!"), include_hidden=True)
    files.update(map(os.path.relpath, found))
    if not found:
        complain(sys.argv[1], f"{pattern} finds no file")

groups = []
taken = set()
for file in sorted(files):
    for group in read(file).get("groups") or []:
        name = group["name"]
        complain_of_unknown(f"{file}: {name}", group, {"interval", "labels", "name", "rules"})
        interval = seconds(group.get("interval", "")) or seconds(common.get("evaluation_interval", "")) or 60
        parts = {}  # By folder, of which none can have two groups or two rules of one name.
        for rule in group.get("rules") or []:
            if "record" in rule:
                continue
            title = rule["alert"]
            folder = os.path.splitext(os.path.basename(file))[0]
            while (
                words(folder) == "general"  # Has the dashboards that are in no folder.
                or ("rule", words(folder), title.casefold()) in taken  # In MySQL, letter case makes no difference.
                or ("group", words(folder), name.casefold()) in taken and folder not in parts
            ):
                folder += " more"
            taken |= {("rule", words(folder), title.casefold()), ("group", words(folder), name.casefold())}
            # Whatever else changes in the files, the console finds the rule of this name in this folder again.
            uid = hashlib.sha1(f"{sys.argv[2]}/{words(folder)}/{title.casefold()}".encode()).hexdigest()
            rules = parts.setdefault(folder, [])
            rules.append(converted(f"{file}: {title}", rule, uid, group.get("labels") or {}))
        for folder, rules in parts.items():
            place = {"name": literal(name), "folder": literal(folder), "interval": f"{max(int(interval) // 10, 1)}0s"}
            groups.append(place | {"rules": rules})
if not groups:
    sys.exit(f"{sys.argv[1]}: no alert rules")
print(yaml.safe_dump({"apiVersion": 1, "groups": groups}, sort_keys=False, allow_unicode=True))

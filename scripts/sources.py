"""What the checks share: the repository's C++ sources."""

from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent


def read_sources():
    """Maps the path of every .h and .cpp file, from the root, to its text."""
    folders = [entry for entry in ROOT.iterdir() if entry.is_dir() and not entry.name.startswith((".", "build", "data"))]
    files = [file for folder in folders for pattern in ("*.h", "*.cpp") for file in folder.rglob(pattern)]
    return {str(file.relative_to(ROOT)): file.read_text(errors="replace") for file in sorted(files)}


def report(findings):
    """Prints the findings and returns the exit status."""
    findings = list(findings)
    for finding in findings:
        print(finding)
    return 1 if findings else 0

#!/usr/bin/env python3
"""Writes data/recurrences.tsv: how events repeat according to dateutil (Debian: python3-dateutil).

Columns: zone, start by its clock, rule, window from and to (UTC seconds), the occurrences that begin in the window.
"""
import datetime
import pathlib
import random

from dateutil import rrule, tz

ZONES = ["Europe/Berlin", "America/New_York", "Asia/Shanghai", "Pacific/Auckland", "Australia/Lord_Howe", "UTC"]
DAYS = ["MO", "TU", "WE", "TH", "FR", "SA", "SU"]
CHOSEN = [  # zone, start, rule
    ("Europe/Berlin", "20250320T023000", "FREQ=DAILY"),  # through the hour that is skipped
    ("Europe/Berlin", "20251020T023000", "FREQ=DAILY"),  # and the one that comes twice
    ("America/New_York", "20240229T090000", "FREQ=YEARLY"),
    ("Asia/Shanghai", "20240131T090000", "FREQ=MONTHLY"),
    ("Pacific/Auckland", "20250106T090000", "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,SU;WKST=SU"),
    ("Pacific/Auckland", "20250106T090000", "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,SU;WKST=MO"),
    ("Europe/Berlin", "20250131T170000", "FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1"),
    ("America/New_York", "20250101T000000", "FREQ=YEARLY;UNTIL=20280101T045959Z"),  # ends before that midnight
    ("America/New_York", "20250101T000000", "FREQ=YEARLY;UNTIL=20280101T050000Z"),
    ("Europe/Berlin", "20250328T220000", "FREQ=HOURLY;INTERVAL=5;COUNT=40"),
    ("Europe/Berlin", "19510514T080000", "FREQ=DAILY;INTERVAL=3"),
    ("UTC", "20250106T090000", "FREQ=MINUTELY;INTERVAL=45;BYHOUR=9,10,11;BYDAY=MO"),
    ("UTC", "20250101T230000", "FREQ=SECONDLY;INTERVAL=1800;BYHOUR=23"),
]


def some(values, most=3):
    return ",".join(str(v) for v in random.sample(list(values), random.randint(1, most)))


def make_rule():
    frequency = random.choice(["DAILY", "WEEKLY", "MONTHLY", "YEARLY"])
    parts = [f"FREQ={frequency}"]
    if random.random() < 0.4:
        parts.append(f"INTERVAL={random.randint(2, 5)}")
    places = [f"{n}{d}" for n in (1, 2, 3, 4, 5, -1, -2) for d in DAYS]
    choices = {
        "DAILY": ["", f"BYDAY={some(DAYS)}", f"BYMONTHDAY={some([1, 13, 31, -1])}"],
        "WEEKLY": ["", f"BYDAY={some(DAYS)}"],
        "MONTHLY": ["", f"BYMONTHDAY={some([1, 2, 15, 28, 29, 30, 31, -1, -2, -31])}", f"BYDAY={some(places)}",
                    f"BYDAY={some(DAYS, 5)};BYSETPOS={some([1, 2, 3, -1, -2], 2)}"],
    }
    choices["YEARLY"] = choices["MONTHLY"] + [f"BYWEEKNO={some([1, 20, 52, 53, -1])};BYDAY={some(DAYS)}",
                                              f"BYYEARDAY={some([1, 100, 200, 366, -1, -100])}"]
    chosen = random.choice(choices[frequency])
    if chosen:
        parts.append(chosen)
    if random.random() < 0.3 and "WEEKNO" not in chosen and "YEARDAY" not in chosen:
        parts.append(f"BYMONTH={some(range(1, 13))}")
    if random.random() < 0.1:
        parts.append("BYHOUR=9,14")
    if random.random() < 0.25:
        parts.append(f"COUNT={random.randint(2, 30)}")
    if random.random() < 0.2:
        parts.append(f"WKST={random.choice(DAYS)}")
    return ";".join(parts)


def expand(zone, start, rule, to):
    """As UTC seconds. The rule runs by the clock of the zone; a time that does not exist is moved on."""
    local = tz.gettz(zone)
    seconds = lambda time: int(tz.resolve_imaginary(time.replace(tzinfo=local)).timestamp())
    until = None
    if "UNTIL=" in rule:
        rule, until = rule.split(";UNTIL=")
        until = datetime.datetime.strptime(until, "%Y%m%dT%H%M%SZ").replace(tzinfo=tz.UTC).timestamp()
    for time in rrule.rrulestr(rule, dtstart=start):
        if seconds(time) > (until or to) or seconds(time) > to:
            return
        yield seconds(time)


def main():
    random.seed(1)
    lines = []
    cases = [(zone, datetime.datetime.strptime(start, "%Y%m%dT%H%M%S"), rule, None) for zone, start, rule in CHOSEN]
    while len(cases) < 250:
        rule = make_rule()
        day = datetime.datetime(random.randint(2000, 2025), random.randint(1, 12), random.randint(1, 28),
                                random.choice([0, 2, 9, 23]), 30)
        first = next(iter(rrule.rrulestr(rule, dtstart=day)), None)  # an event begins with an occurrence
        if first and first.year < 2030:
            cases.append((random.choice(ZONES), first, rule, random.choice([None, 3000])))
    for zone, start, rule, days in cases:
        begin = int(start.replace(tzinfo=tz.UTC).timestamp()) + (days or -1) * 86400
        end = begin + (300 if "DAILY" in rule or "LY;INTERVAL=45" in rule else 1500) * 86400
        found = sorted({t for t in expand(zone, start, rule, end) if t >= begin})[:15]
        if len(found) == 15:
            end = found[-1]
        lines.append("\t".join([zone, start.strftime("%Y%m%dT%H%M%S"), rule, str(begin), str(end),
                                " ".join(map(str, found))]))
    pathlib.Path(__file__).with_name("data").joinpath("recurrences.tsv").write_text("\n".join(lines) + "\n")


if __name__ == "__main__":
    main()

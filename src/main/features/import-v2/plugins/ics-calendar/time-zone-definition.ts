import ical, { type VEvent } from "node-ical";

const MINUTE_MS = 60_000;
const TWO_YEARS_MS = 2 * 366 * 24 * 60 * MINUTE_MS;

/** Times are those of the clocks there, as if these showed universal time. */
interface Observance {
  readonly offsetBefore: number;
  readonly offset: number;
  readonly starts: readonly number[];
  readonly rule: VEvent["rrule"];
  /** Its rule ends then. */
  readonly until: number;
}

interface ClockChange {
  readonly time: number;
  readonly offset: number;
}

/** The offsets that a calendar gives for a time zone of its own. */
export class TimeZoneDefinition {
  readonly #observances: readonly Observance[];
  readonly #changes = new Map<number, readonly ClockChange[]>();

  /** Nothing for a definition without offsets, or one in which the clocks change each hour or more often. */
  static read(component: string): TimeZoneDefinition | undefined {
    const text = component.replace(/\n[ \t]/g, "");
    if (/^RRULE\b.*FREQ=(?:HOUR|MINUTE|SECOND)LY/m.test(text)) return undefined;
    const sections = text.matchAll(/^BEGIN:(STANDARD|DAYLIGHT)$.*?^END:\1$/gms);
    const observances = [...sections].flatMap(([section]) => readObservance(section) ?? []);
    return observances.length > 0 ? new TimeZoneDefinition(observances) : undefined;
  }

  private constructor(observances: readonly Observance[]) {
    this.#observances = observances.toSorted((one, other) => one.starts[0]! - other.starts[0]!);
  }

  /** In minutes east of universal time, when the clocks there show `time`, such as "20240301T100000". */
  offsetAt(time: string): number {
    const wanted = readClock(time)!;
    const change = this.#changesUntil(new Date(wanted).getUTCFullYear()).findLast(
      ({ time }) => time <= wanted,
    );
    return change?.offset ?? this.#observances[0]!.offsetBefore;
  }

  #changesUntil(year: number): readonly ClockChange[] {
    const known = this.#changes.get(year);
    if (known) return known;
    const changes = this.#observances
      .flatMap(({ starts, rule, until, offset, offsetBefore }) => {
        const end = Math.min(until, Date.UTC(year + 1, 0));
        const repeated = listTimes(rule, end - TWO_YEARS_MS, end);
        // An hour that the clocks leave out is counted as before the change.
        const skipped = Math.max(offset - offsetBefore, 0) * MINUTE_MS;
        return [...starts, ...repeated].map((start) => ({ time: start + skipped, offset }));
      })
      .sort((one, other) => one.time - other.time);
    this.#changes.set(year, changes);
    return changes;
  }
}

/** Nothing for a rule that nobody can follow. */
function listTimes(rule: Observance["rule"], from: number, until: number): number[] {
  try {
    return rule?.between(new Date(from), new Date(until), true).map(Number) ?? [];
  } catch {
    return [];
  }
}

function readObservance(section: string): Observance | undefined {
  const valuesOf = (name: string) =>
    [...section.matchAll(new RegExp(`^${name}(?:;[^:\\n]*)?:(.*)$`, "gm"))].map(([, value]) => value!.trim());
  const [start] = valuesOf("DTSTART");
  const offset = readOffset(valuesOf("TZOFFSETTO")[0]);
  if (offset === undefined || readClock(start) === undefined) return undefined;
  const offsetBefore = readOffset(valuesOf("TZOFFSETFROM")[0]) ?? offset;
  const [rule] = valuesOf("RRULE");
  const [, until] = /UNTIL=(\w+)/.exec(rule ?? "") ?? [];
  return {
    offset,
    offsetBefore,
    starts: [start, ...valuesOf("RDATE").flatMap((dates) => dates.split(","))].flatMap(
      (time) => readClock(time) ?? [],
    ),
    rule: rule ? parseRule(start!, rule.replace(/;?UNTIL=\w+/, "")) : undefined,
    until:
      (readClock(until) ?? Number.POSITIVE_INFINITY) + (until?.endsWith("Z") ? offsetBefore * MINUTE_MS : 0),
  };
}

/** The parser reads the rules of events alone. */
function parseRule(start: string, rule: string): VEvent["rrule"] {
  const event = ["BEGIN:VEVENT", "UID:rule", `DTSTART:${start.slice(0, 15)}Z`, `RRULE:${rule}`, "END:VEVENT"];
  const { rule: parsed } = ical.sync.parseICS(["BEGIN:VCALENDAR", ...event, "END:VCALENDAR"].join("\n"));
  return (parsed as VEvent | undefined)?.rrule;
}

function readOffset(text = ""): number | undefined {
  const [, sign, hours, minutes] = /^([+-])(\d\d):?(\d\d)/.exec(text) ?? [];
  return sign === undefined ? undefined : (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
}

function readClock(text = ""): number | undefined {
  const iso = text.replace(
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d))?.*$/s,
    (_, year, month, day, ...clock) =>
      `${year}-${month}-${day}T${clock[0] ? clock.slice(0, 3).join(":") : "00:00:00"}Z`,
  );
  const time = Date.parse(iso);
  return Number.isNaN(time) ? undefined : time;
}

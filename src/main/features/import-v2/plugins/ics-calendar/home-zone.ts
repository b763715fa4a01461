const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const DATED_LINE = /^((?:DTSTART|DTEND|DUE|RECURRENCE-ID|EXDATE)\b[^:\n]*):(\d{8}T\d{6}(?:,\d{8}T\d{6})*)$/gm;

export const zoneOfComputer = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/**
 * Where a calendar names no zone, times are those of whoever looks at it. The vault keeps them as they were where the
 * calendar was read first, or each journey would change them.
 */
export class HomeZone {
  readonly id: string;
  readonly #clock: Intl.DateTimeFormat;

  constructor(id: string) {
    this.id = id;
    this.#clock = new Intl.DateTimeFormat("en", { timeZone: id, timeZoneName: "longOffset" });
  }

  static hasTimesWithoutZone(text: string): boolean {
    return text.split("\n").some((line) => line.match(DATED_LINE) && !hasZone(line));
  }

  /** Writes the offsets into the times that have no zone. `write` marks a zone by its offset in minutes. */
  apply(component: string, markZone: (offsetMinutes: number) => string): string {
    if (this.id === zoneOfComputer()) return component;
    return component.replace(DATED_LINE, (line, start: string, times: string) => {
      if (hasZone(start)) return line;
      const lines = times
        .split(",")
        .map((time) => `${start};TZID="${markZone(this.#offsetAt(time))}":${time}`);
      return lines.join("\n");
    });
  }

  /** In minutes east of universal time, when the clocks there show `time`. */
  #offsetAt(time: string): number {
    const [year, month, day, hour, minute] = [0, 4, 6, 9, 11].map((start) =>
      Number(time.slice(start, start === 0 ? 4 : start + 2)),
    );
    const shown = Date.UTC(year!, month! - 1, day, hour, minute);
    // Of an hour that comes twice, the first is meant. One that is left out counts as before the change.
    const [before, after] = [-DAY_MS, DAY_MS].map((distance) => this.offsetOf(shown + distance));
    const isShown = [before, after].map((offset) => this.offsetOf(shown - offset! * MINUTE_MS) === offset);
    return (isShown[0] || !isShown[1] ? before : after)!;
  }

  /** The same at a moment of universal time. */
  offsetOf(time: number): number {
    const name = this.#clock.formatToParts(time).find(({ type }) => type === "timeZoneName")!.value;
    const [, sign, hours = "0", minutes = "0"] = /([+-])(\d+):?(\d+)?/.exec(name) ?? [];
    return (sign === "-" ? -1 : 1) * (Number(hours) * 60 + Number(minutes));
  }
}

const hasZone = (line: string): boolean => /;TZID=/i.test(line);

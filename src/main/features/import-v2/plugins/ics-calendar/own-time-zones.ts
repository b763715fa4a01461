import ical, { type VEvent } from "node-ical";
import { TimeZoneDefinition } from "./time-zone-definition.ts";

const DATED_LINE = /^(?:DTSTART|DTEND|DUE|RECURRENCE-ID|EXDATE)[;:].*(?:\n[ \t].*)*/gm;
/** Some zones have a colon in their name, and no quotes around it. */
const LINE_PARTS = /^([\w-]+)(;.*)?:(\d{8}T\d{6}(?:,\d{8}T\d{6})*)\s*$/;
const ZONE_PARAMETER = /;TZID=("[^"]*"|.*?)(?=;[\w-]+=|$)/i;
const MARKED_ZONE = /^\([+-]\d\d:\d\d\)calendar:(.*)$/;

/** The parser takes what stands in parentheses for the offset, and the whole for the zone's name. */
export const markZone = (name: string, offsetMinutes: number): string => {
  const minutes = Math.abs(offsetMinutes);
  const clock = [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, "0"));
  return `(${offsetMinutes < 0 ? "-" : "+"}${clock.join(":")})calendar:${encodeURIComponent(name)}`;
};

/** As the calendar names it. */
export function readZoneName(zone: string): string {
  const [, name] = MARKED_ZONE.exec(zone) ?? [];
  return name === undefined ? zone : decodeURIComponent(name);
}

/**
 * Gives each time in a zone that only the calendar defines the offset that it has there. The parser would take it for a
 * time of this computer, or for one in some zone with similar offsets.
 */
export function applyOwnTimeZones(components: readonly string[]): readonly string[] {
  const reader = new OwnTimeZoneReader();
  const definitions = components.filter(isTimeZone);
  const zones = new Map(definitions.flatMap((component) => reader.read(component)));
  if (zones.size === 0) return components;
  // Times without a zone are meant in that of their calendar.
  const [common] = reader.read(definitions[0]!);
  if (common) zones.set("", common[1]);
  return components.map((component) => {
    if (!isTimeZone(component)) return component.replace(DATED_LINE, (line) => writeOffsets(line, zones));
    // Each calendar of a file may define the same name in its own way.
    for (const [name, zone] of reader.read(component)) zones.set(name, zone);
    return component;
  });
}

const isTimeZone = (component: string): boolean => component.startsWith("BEGIN:VTIMEZONE");

function writeOffsets(line: string, zones: ReadonlyMap<string, TimeZoneDefinition>): string {
  const parts = LINE_PARTS.exec(line.replace(/\n[ \t]/g, ""));
  if (!parts) return line;
  const [, property, parameters = "", times = ""] = parts;
  const name = normalizeName(ZONE_PARAMETER.exec(parameters)?.[1] ?? "");
  const zone = zones.get(name);
  if (!zone) return line;
  const others = parameters.replace(ZONE_PARAMETER, "");
  return times
    .split(",")
    .map((time) => `${property};TZID="${markZone(name, zone.offsetAt(time))}"${others}:${time}`)
    .join("\n");
}

class OwnTimeZoneReader {
  readonly #known = new Map<string, readonly [string, TimeZoneDefinition][]>();

  /** The zone that a component defines, unless its name says enough. */
  read(component: string): readonly [string, TimeZoneDefinition][] {
    let zones = this.#known.get(component);
    if (!zones) {
      const [, id = ""] = /^TZID(?:;[^:\n]*)?:(.*)$/m.exec(component.replace(/\n[ \t]/g, "")) ?? [];
      const name = normalizeName(id.replace(/\\([\\,;])/g, "$1"));
      const definition = name && !isKnownByName(name) ? TimeZoneDefinition.read(component) : undefined;
      zones = definition ? [[name, definition]] : [];
      this.#known.set(component, zones);
    }
    return zones;
  }
}

const normalizeName = (name: string): string => name.replaceAll('"', "").trim();

/** Such as "Europe/Berlin" and "W. Europe Standard Time". */
function isKnownByName(name: string): boolean {
  if (name === "tzone://Microsoft/Utc") return true;
  // For the parser, these are the zone of this computer.
  if (/^(?:Customized Time Zone|tzone:\/\/Microsoft\/|\(no TZ description\)$)/.test(name)) return false;
  const event = ["BEGIN:VEVENT", "UID:probe", `DTSTART;TZID="${name}":20240101T000000`, "END:VEVENT"];
  try {
    // The parser refuses names that may mean several zones, such as "IST".
    const { probe } = ical.sync.parseICS(["BEGIN:VCALENDAR", ...event, "END:VCALENDAR"].join("\n"));
    const zone = (probe as VEvent | undefined)?.start?.tz;
    return zone !== undefined && new Intl.DateTimeFormat("en", { timeZone: zone }) !== undefined;
  } catch {
    return false;
  }
}

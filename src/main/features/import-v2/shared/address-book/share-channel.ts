import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";

/** So many digits are the same, however the codes of country and area are written. */
const TELLING_DIGITS = 8;
/** As the entities of contacts name them. */
const LISTS = ["phones", "emails", "addresses"];
const VALUES = ["number", "email", "formatted"];

/** Whether two contacts have a phone number, an e-mail or a postal address in common, by what their entities tell. */
export function shareChannel(one: PlainRecord = {}, other: PlainRecord = {}): boolean {
  const channels = new Set(listChannels(one));
  return listChannels(other).some((channel) => channels.has(channel));
}

const listChannels = (properties: PlainRecord): string[] =>
  LISTS.flatMap((name) => {
    const list = properties[name];
    return (isRecord(list) ? Object.values(list) : [list].flat()).flatMap(readChannel);
  });

function readChannel(value: unknown): string[] {
  const text = isRecord(value) ? VALUES.map((name) => value[name]).find(Boolean) : value;
  if (typeof text !== "string" || text.trim() === "") return [];
  const digits = text.replace(/\D/g, "");
  return [/[\p{L}@]/u.test(text) ? text.trim().toLowerCase() : digits.slice(-TELLING_DIGITS)];
}

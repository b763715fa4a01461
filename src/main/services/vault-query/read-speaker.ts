import { isRecord, type PlainRecord, parseRecord } from "../../libs/parse-record.ts";

/** By which sources of chats call somebody. */
const NAMES = ["sender_name", "speaker", "sender", "author_name", "author_handle"];

/** Who says a turn of a conversation, by its metadata. Nobody of whatever else it belongs to. */
export function readSpeaker(metadata: string | null): string | undefined {
  const { shape, entity } = parseRecord(metadata) ?? {};
  if (!Array.isArray(shape) || shape[1] !== "turn" || !isRecord(entity) || entity.type === "Event") {
    return undefined;
  }
  const roles = [shape[3], entity.subtype];
  const properties: PlainRecord = isRecord(entity.properties) ? entity.properties : {};
  if (roles.includes("user") || properties.is_from_me === true) return "User";
  if (roles.includes("assistant") || roles.includes("tool")) return "Assistant";
  const name = NAMES.map((field) => properties[field]).find(
    (text) => typeof text === "string" && text.trim(),
  );
  return name === undefined ? undefined : String(name).replace(/\s+/g, " ").trim();
}

import { recordOf } from "../values.ts";

/** Who says something in a conversation. */
export interface Speaker {
  readonly side: "self" | "assistant" | "other";
  /** Empty where the source doesn't know it. */
  readonly name: string;
  /** The one that answered. */
  readonly model: string;
}

/** What they say frames the conversation. */
const SILENT_ROLES: readonly unknown[] = ["system", "user-system", "speaker-unknown"];

/** By which sources call somebody. */
const NAMES = ["sender_name", "speaker", "sender", "author_name", "author_handle"];

/**
 * Who says a turn of a conversation, a passage of a recording or a post, by its metadata. Null for everything else: there
 * whoever spoke before goes on.
 */
export function readSpeaker(metadata: unknown): Speaker | null {
  const { shape, entity, processed_data } = recordOf(metadata);
  const [, kind, form, role] = Array.isArray(shape) ? (shape as unknown[]) : [];
  const { type, subtype, properties } = recordOf(entity);
  // What happened in a chat, such as that somebody left it, is said by nobody.
  const isTurn = kind === "turn" && entity !== undefined && type !== "Event";
  const { speaker, timestamp } = recordOf(processed_data);
  const isSaid = isTurn || form === "post" || (speaker && timestamp);
  if (!isSaid || SILENT_ROLES.includes(role)) return null;
  const { model, is_from_me: isOwn, ...named } = recordOf(properties);
  if (subtype === "user" || role === "user" || isOwn === true)
    return { side: "self", name: "You", model: "" };
  if (subtype === "assistant" || role === "assistant" || role === "tool") {
    return { side: "assistant", name: "Assistant", model: oneLineOf(model) };
  }
  return {
    side: "other",
    name: NAMES.map((field) => oneLineOf(named[field])).find(Boolean) ?? "",
    model: "",
  };
}

/** Who said a paragraph of a recording that stands below the line with the name. Empty elsewhere. */
export const readSpeakerAbove = (metadata: unknown): string =>
  oneLineOf(recordOf(recordOf(metadata).processed_data).speakerAbove);

/** Of a recording, the first line of a turn says who speaks, and when: such as "Ann Lee 0:03". Empty elsewhere. */
export function speakerLineOf(text: string, metadata: unknown): string {
  const { speaker, timestamp } = recordOf(recordOf(metadata).processed_data);
  const [line = ""] = text.split("\n", 1);
  return speaker && timestamp && toWords(line) === toWords(`${speaker} ${timestamp}`) ? line : "";
}

const toWords = (text: string): string => text.trim().replace(/\s+/g, " ");

const oneLineOf = (value: unknown): string =>
  typeof value === "string" ? value.replace(/\s+/g, " ").trim() : "";

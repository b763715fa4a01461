import { type PlainRecord, recordOf, textOf } from "../values.ts";
import { gatherReactions, type Reaction } from "./reactions.ts";

/** Who says something in a conversation, with all that is known of what is said. */
export interface Speaker {
  readonly side: "self" | "assistant" | "other";
  /** Empty where the source doesn't know it. */
  readonly name: string;
  /** The one that answered. */
  readonly model: string;
  /** Between people it matters when something was said. An assistant answers at once. */
  readonly isBetweenPeople: boolean;
  /** Whose words they are, if the speaker only passed them on. */
  readonly forwardedFrom: string;
  /** The message that it answers, by the name that it has in its source. */
  readonly answers: string;
  readonly isEdited: boolean;
  readonly reactions: readonly Reaction[];
}

/** Of somebody whose name nobody knows. */
export const SOMEBODY = "Somebody";

/** What they say frames the conversation. */
const SILENT_ROLES: readonly unknown[] = ["system", "user-system", "speaker-unknown"];

/** By which sources call somebody. */
const NAMES = ["sender_name", "speaker", "sender", "author_name", "author_handle"];
/** Stand there for whoever isn't known. */
const NO_NAMES: readonly string[] = ["self", "unknown"];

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
  const said = type === "Message" ? readMessage(recordOf(metadata), named) : NOTHING_MORE;
  if (subtype === "user" || role === "user" || isOwn === true)
    return { side: "self", name: "You", model: "", ...said };
  if (subtype === "assistant" || role === "assistant" || role === "tool") {
    return { side: "assistant", name: "Assistant", model: oneLineOf(model), ...said };
  }
  const names = NAMES.map((field) => oneLineOf(named[field]));
  return {
    side: "other",
    name: names.find((name) => name && !NO_NAMES.includes(name)) ?? "",
    model: "",
    ...said,
  };
}

type Said = Omit<Speaker, "side" | "name" | "model">;

const NOTHING_MORE: Said = {
  isBetweenPeople: false,
  forwardedFrom: "",
  answers: "",
  isEdited: false,
  reactions: [],
};

/** For what is said by somebody in the eyes of some readers only. */
export const speakerCalled = (name: string): Speaker => ({ side: "other", name, model: "", ...NOTHING_MORE });

/** What people did with a message. */
function readMessage(metadata: PlainRecord, { forwarded_from }: PlainRecord): Said {
  const original = recordOf(metadata.original);
  // The source names nobody who wouldn't have that.
  const isFromSomebody = original.forwarded_from === null;
  return {
    isBetweenPeople: true,
    forwardedFrom: oneLineOf(forwarded_from) || (isFromSomebody ? SOMEBODY : ""),
    answers:
      textOf(recordOf(metadata.processed_data).reply_to_uid) || textOf(original.thread_originator_guid),
    isEdited: Boolean(original.edited ?? metadata.editHistory),
    reactions: gatherReactions(metadata.reactions ?? original.reactions),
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

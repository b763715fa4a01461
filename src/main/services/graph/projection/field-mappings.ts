import type { EdgeDirection } from "./projection-records.ts";

export type AliasField = "email" | "phone" | "handle" | "source_id";

/** How a property of a block's entity names another entity. */
export interface FieldMapping {
  readonly otherKind: string;
  /** What a plain text is of the other entity. Without one, that is known by its label alone. */
  readonly otherAliasKind?: AliasField;
  readonly direction: EdgeDirection;
  readonly edgeKind: string;
  /** Whether the property may name several. */
  readonly array?: boolean;
  /** The property with the name that goes with an address or a number. */
  readonly namedBy?: string;
  /** Texts that don't tell one from another are left out: whoever shares a name would become one. */
  readonly identifies?: (text: string) => boolean;
}

const isAddress = (text: string): boolean => text.includes("@");
const isAddressOrNumber = (text: string): boolean => isAddress(text) || /^\+\d/.test(text);
const isSomebody = (text: string): boolean => text !== "self" && text !== "unknown";

const from = (edgeKind: string) => ({ direction: "primary-subject", edgeKind }) as const;
/** Whoever is behind an address, a number or a name that a service gives only once. Address books tell who that is. */
const account = (otherAliasKind: AliasField, edgeKind: string) => ({
  otherKind: "Account",
  otherAliasKind,
  ...from(edgeKind),
});
const mailbox = (edgeKind: string) => ({ ...account("email", edgeKind), identifies: isAddress });
const several = { array: true } as const;

const TOPICS: FieldMapping = { otherKind: "Topic", ...from("ABOUT"), ...several };
const AUTHOR: FieldMapping = { otherKind: "Author", ...from("WRITTEN_BY") };

/** By the type of the block's entity, then by the property's name. */
export const FIELD_MAPPINGS: ReadonlyMap<string, Readonly<Record<string, FieldMapping>>> = new Map(
  Object.entries<Record<string, FieldMapping>>({
    Bookmark: { domain: { otherKind: "Website", ...from("ON_SITE") }, tags: TOPICS },
    Citation: { author: AUTHOR, tags: TOPICS },
    Contact: {
      emails: { ...mailbox("REACHED_AT"), ...several },
      phones: { ...account("phone", "REACHED_AT"), ...several },
      phone: account("phone", "REACHED_AT"),
      organization: { otherKind: "Organization", ...from("BELONGS_TO") },
    },
    Conversation: {
      participants: { ...account("handle", "HAS_PARTICIPANT"), ...several, identifies: isAddressOrNumber },
    },
    Document: { author: { ...AUTHOR, ...several }, tags: TOPICS },
    Email: {
      from: { ...mailbox("SENT_BY"), namedBy: "from_name" },
      to: { ...mailbox("SENT_TO"), ...several },
      cc: { ...mailbox("COPIED_TO"), ...several },
      bcc: { ...mailbox("COPIED_TO"), ...several },
    },
    Event: {
      location: { otherKind: "Place", ...from("LOCATED_AT") },
      organizer: mailbox("ORGANIZED_BY"),
      attendees: { ...mailbox("ATTENDED_BY"), ...several },
      participant_handle: account("handle", "CONCERNS"),
    },
    Highlight: { source_author: AUTHOR, tags: TOPICS },
    Message: { sender: { ...account("handle", "SENT_BY"), namedBy: "sender_name", identifies: isSomebody } },
    Note: { bookAuthor: AUTHOR, tags: TOPICS },
    Post: {
      author_handle: { ...account("handle", "WRITTEN_BY"), namedBy: "author_name" },
      mentions: { ...account("handle", "MENTIONS"), ...several },
      hashtags: TOPICS,
    },
  }),
);

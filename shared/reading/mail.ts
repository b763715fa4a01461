import { textOf } from "../values.ts";
import { writePerson } from "./write-person.ts";

type Fields = Readonly<Record<string, unknown>>;

/** What stands at the top of a mail. */
export interface Mail {
  readonly sender: string;
  /** Empty where the sender's name is one. */
  readonly address: string;
  readonly recipients: readonly Recipients[];
  /** Milliseconds since the epoch, where it is known. */
  readonly date: number | null;
  readonly hasFiles: boolean;
  /** What its sender wrote is what he passes on. */
  readonly isForwarded: boolean;
}

export interface Recipients {
  readonly label: "To" | "Cc" | "Bcc";
  /** Such as "Ann Lee (ann@x.org)". */
  readonly names: readonly string[];
}

const FORWARDED = /^\s*(?:fwd?|wg|tr|rv|enc|i)\s*:/i;

/** From the properties by which importers describe a mail. */
export function readMail(properties: Fields): Mail {
  const address = textOf(properties.from);
  const sender = unquote(textOf(properties.from_name)) || address;
  const recipients = (["To", "Cc", "Bcc"] as const).map((label) => {
    const key = label.toLowerCase();
    const names = listOf(properties[`${key}_names`]);
    const people = listOf(properties[key]).map((each, index) =>
      writePerson(unquote(names[index] ?? ""), unquote(each)),
    );
    return { label, names: [...new Set(people)].filter(Boolean) };
  });
  return {
    sender: sender || "Unknown sender",
    address: address === sender ? "" : address,
    recipients: recipients.filter(({ names }) => names.length > 0),
    date: Date.parse(textOf(properties.date)) || null,
    hasFiles: properties.has_attachments === true,
    isForwarded: FORWARDED.test(textOf(properties.subject)),
  };
}

/** Some programs put names into signs: 'Ann Lee'. */
const unquote = (name: string): string => name.replace(/^(['"])(.*)\1$/, "$2").trim();

const listOf = (value: unknown): readonly string[] => (Array.isArray(value) ? value.map(textOf) : []);

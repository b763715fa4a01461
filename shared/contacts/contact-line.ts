import { recordOf, textOf } from "../values.ts";

type Fields = Readonly<Record<string, unknown>>;

/** A line of a contact's card. */
export interface ContactLine {
  /** What the line is, such as "Birthday". */
  readonly label: string;
  readonly value: string;
  /** Opens it in its program. */
  readonly address: string | null;
  /** It stands at the top of the card, with the name: the company, the job and other names. */
  readonly isAtTop: boolean;
}

/** The members of a detail that hold it, and what it is called where the contact has no word of its own for it. */
const KINDS: ReadonlyMap<string, readonly [member: string, name: string]> = new Map(
  Object.entries({
    email: ["email", "Mail"],
    phone: ["number", "Phone"],
    address: ["formatted", "Address"],
    url: ["url", "Website"],
    social: ["username", "Chat"],
    birthday: ["date", "Birthday"],
    date: ["date", "Date"],
    related: ["name", "Related"],
    note: ["text", "Notes"],
    nickname: ["nickname", "Nickname"],
    "phonetic-name": ["phonetic_name", "Phonetic name"],
  }),
);

const TOP_KINDS: ReadonlySet<string> = new Set(["organization", "nickname", "phonetic-name"]);
const DATES: ReadonlySet<string> = new Set(["birthday", "date"]);

/** Importers write labels as the programs do that they come from. */
const LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    cell: "Mobile",
    iphone: "iPhone",
    other: "",
    impp: "",
    aim: "AIM",
    icq: "ICQ",
    msn: "MSN",
    qq: "QQ",
    sip: "SIP",
    whatsapp: "WhatsApp",
    linkedin: "LinkedIn",
    msnim: "MSN",
    xmpp: "XMPP",
    ymsgr: "Yahoo",
    "x-apple": "",
  }),
);

/** Cards write names in messengers as addresses, too: "skype:ann.lee". */
const MESSENGER_ADDRESS = /^([a-z-]+):(?!\/\/)(.+)$/i;

/** Whether a block is a line of a contact's card, by its metadata. */
export const isContactLine = ({ processed_data }: Fields): boolean =>
  recordOf(processed_data).blockType === "contact-detail";

/**
 * Reads the metadata of such a line. Null for what isn't one, and for marks by which only programs tie one line to another,
 * such as "item1". Dates are written as in `language`, by default that of the computer.
 */
export function readContactLine({ shape, normalized }: Fields, language?: string): ContactLine | null {
  const [, , type, kind] = Array.isArray(shape) ? shape.map(String) : [];
  if (type !== "contact-detail" || !kind) return null;
  const facts = recordOf(normalized);
  const isAtTop = TOP_KINDS.has(kind);
  if (kind === "organization") return { ...describeWork(facts), address: null, isAtTop };
  const [member = "", name = ""] = KINDS.get(kind) ?? [];
  const value = textOf(facts[member]);
  if (!value) return null;
  const { label: ownLabel, platform } = facts;
  const [, messenger = platform, username = value] =
    (platform === "impp" && MESSENGER_ADDRESS.exec(value)) || [];
  const label = String(ownLabel ?? messenger ?? "");
  const known = LABELS.get(label.toLowerCase()) ?? label.charAt(0).toUpperCase() + label.slice(1);
  return {
    label: known || name,
    value: DATES.has(kind) ? writeDate(value, language) : username,
    address: addressOf(kind, value, facts),
    isAtTop,
  };
}

/** "Birthday: 12 April 1985", for whoever gets no card drawn. Empty for what only programs need. */
export function writeContactLine(metadata: Fields): string {
  const line = readContactLine(metadata, "en-GB");
  return line ? `${line.label}: ${line.value}` : "";
}

function describeWork({ organization, job_title, role, department }: Fields) {
  const position = [job_title, role, department].map(textOf).filter(Boolean).join(", ");
  const company = textOf(organization);
  return company
    ? { label: "Company", value: [company, position].filter(Boolean).join(" — ") }
    : { label: "Job", value: position };
}

function addressOf(kind: string, value: string, { url }: Fields): string | null {
  if (kind === "email") return `mailto:${value}`;
  if (kind === "social") return typeof url === "string" ? url : null;
  if (kind !== "url") return null;
  return /^[a-z][a-z\d+.-]*:/i.test(value) ? value : `https://${value}`;
}

/** Programs that don't know the year write none, or 1604. */
function writeDate(text: string, language: string | undefined): string {
  const [, year, month, day] = /^(\d{4}|--)-?(\d\d)-?(\d\d)(?!\d)/.exec(text) ?? [];
  if (!year) return text;
  const hasYear = year !== "--" && year !== "1604";
  const date = Date.UTC(hasYear ? Number(year) : 2000, Number(month) - 1, Number(day));
  return new Intl.DateTimeFormat(language, {
    day: "numeric",
    month: "long",
    ...(hasYear && { year: "numeric" }),
    timeZone: "UTC",
  }).format(date);
}

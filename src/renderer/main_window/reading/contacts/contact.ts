type Fields = Readonly<Record<string, unknown>>;

/** What stands beside the name of a contact. */
export interface Contact {
  /** Nicknames, and how the name is spoken. */
  readonly otherNames: readonly string[];
  /** What the contact does, and where, such as "Baker, Mill". */
  readonly position: string;
  /** Photos that the card only names. Nothing is fetched. */
  readonly photoAddresses: readonly string[];
}

/** A line of a contact's card. */
export interface ContactDetail {
  readonly label: string;
  readonly value: string;
  /** Opens it in its program. */
  readonly address: string | null;
}

/** The members of a detail that hold it, and what it is called where the contact has no word of its own for it. */
const KINDS: Readonly<Record<string, readonly [member: string, name: string]>> = {
  email: ["email", "Mail"],
  phone: ["number", "Phone"],
  address: ["formatted", "Address"],
  url: ["url", "Website"],
  social: ["username", "Chat"],
  birthday: ["date", "Birthday"],
  related: ["name", "Related"],
  note: ["text", "Notes"],
};

/** Importers write labels as the programs do that they come from. */
const LABELS: Readonly<Record<string, string>> = {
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
};

/** Cards write names in messengers as addresses, too: "skype:ann.lee". */
const MESSENGER_ADDRESS = /^([a-z-]+):(?!\/\/)(.+)$/i;

/** Cards without a person are called by their company or nickname, which is then not told again. */
export function readContact(shape: readonly unknown[], properties: Fields, calledBy: string): Contact | null {
  if (shape[2] !== "contact") return null;
  const { nicknames, nickname, phonetic_name, photo_uris } = properties;
  const { job_title, titles = job_title, roles, department } = properties;
  const { organization, organizations = organization } = properties;
  const listOthers = (...values: readonly unknown[]) => {
    // Departments stand behind their company: "Mill / Flour".
    const texts = new Set(values.flat().flatMap((text) => (text ? String(text).split(" / ") : [])));
    texts.delete(calledBy);
    return [...texts];
  };
  return {
    otherNames: listOthers(nicknames, nickname, phonetic_name),
    position: listOthers(titles, roles, department, organizations).join(", "),
    photoAddresses: Array.isArray(photo_uris) ? photo_uris.map(String) : [],
  };
}

/** Null for what is no detail, and for those that the top of the card shows or that only programs need. */
export function readContactDetail(shape: readonly unknown[], normalized: Fields): ContactDetail | null {
  const [member, name] = (shape[2] === "contact-detail" && KINDS[String(shape[3])]) || [];
  const value = member && normalized[member];
  if (typeof value !== "string" || !name) return null;
  const { label: ownLabel, platform } = normalized;
  const [, messenger = platform, username = value] =
    (platform === "impp" && MESSENGER_ADDRESS.exec(value)) || [];
  const label = String(ownLabel ?? messenger ?? "");
  const known = LABELS[label.toLowerCase()] ?? label.charAt(0).toUpperCase() + label.slice(1);
  return {
    label: known || name,
    value: shape[3] === "birthday" ? writeBirthday(value) : username,
    address: addressOf(String(shape[3]), value, normalized),
  };
}

function addressOf(kind: string, value: string, { url }: Fields): string | null {
  if (kind === "email") return `mailto:${value}`;
  if (kind === "social") return typeof url === "string" ? url : null;
  if (kind !== "url") return null;
  return /^[a-z][a-z\d+.-]*:/i.test(value) ? value : `https://${value}`;
}

const dayAndMonth = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "long", timeZone: "UTC" });
const wholeDay = new Intl.DateTimeFormat(undefined, { dateStyle: "long", timeZone: "UTC" });

/** Programs that don't know the year write none, or 1604. */
function writeBirthday(text: string): string {
  const [, year, month, day] = /^(\d{4}|--)-?(\d\d)-?(\d\d)(?!\d)/.exec(text) ?? [];
  if (!year) return text;
  const hasYear = year !== "--" && year !== "1604";
  const date = Date.UTC(hasYear ? Number(year) : 2000, Number(month) - 1, Number(day));
  return (hasYear ? wholeDay : dayAndMonth).format(date);
}

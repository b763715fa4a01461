/*
 * Turns the details of a contact into blocks that lie below the contact's own.
 * `buildContactDetailBlocks` goes through the kinds of details in a fixed order and gives each a
 * text to show and a `normalized` record with its parts. A maker bound to the parent adds what the
 * blocks have in common: the name derived from the parent's, its times and its container. Lists
 * yield a block for each entry, while single texts yield one only if they aren't empty.
 */
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import { DEFAULT_PROPERTY_FLAGS } from "./vocabulary/property-flags.ts";
import { ListShapes } from "./vocabulary/shapes.ts";

export interface ContactOrganization {
  readonly name?: string;
  readonly title?: string;
  readonly role?: string;
  readonly department?: string;
}

/**
 * An e-mail address or a phone number; the list that it stands in decides which.
 */
interface ContactAddress {
  readonly value: string;
  readonly label: string;
  readonly is_primary: boolean;
}

interface PostalAddress {
  readonly formatted: string;
  readonly label: string;
  readonly structured?: Readonly<Record<string, unknown>>;
}

interface WebAddress {
  readonly value: string;
  readonly label?: string;
}

export interface SocialProfile {
  readonly platform: string;
  readonly username: string;
  readonly url?: string;
}

export interface RelatedPerson {
  readonly name: string;
  /** Such as "spouse". */
  readonly label: string;
}

export interface ContactDate {
  /** As the source writes it. */
  readonly date: string;
  /** Such as "anniversary". */
  readonly label: string;
}

/** What a source knows about a contact, and the block that stands for the contact itself. */
export interface ContactDetailInput {
  /**
   * Becomes the container of the details and the beginning of their names, so it has to be the
   * `source_uid` of the contact's block.
   */
  readonly parentSourceUid: string;
  readonly parentCtime: Date;
  readonly parentMtime: Date;
  readonly organization?: ContactOrganization;
  readonly emails?: readonly ContactAddress[];
  readonly phones?: readonly ContactAddress[];
  readonly addresses?: readonly PostalAddress[];
  readonly urls?: readonly WebAddress[];
  readonly socials?: readonly SocialProfile[];
  /** As the source writes it. */
  readonly birthday?: string;
  readonly notes?: string;
  readonly groups?: readonly string[];
  readonly relatedPeople?: readonly RelatedPerson[];
  readonly nicknames?: readonly string[];
  readonly phoneticName?: string;
  /** Besides the birthday. */
  readonly dates?: readonly ContactDate[];
}

const EMPTY_PROPERTY_FLAGS = DEFAULT_PROPERTY_FLAGS;
/**
 * One object serves all blocks with links. Frozen, it can't be changed through one block for the
 * others.
 */
const LINK_PROPERTY_FLAGS = Object.freeze({ ...EMPTY_PROPERTY_FLAGS, hasLink: true });

/**
 * `kind` ends up in the name, the shape and the field type of a block; `index` counts within that
 * kind, from 0.
 */
type MakeBlock = (
  kind: string,
  index: number,
  content: string,
  normalized: Readonly<Record<string, unknown>>,
  propertyFlags?: typeof EMPTY_PROPERTY_FLAGS,
) => PluginBlockOutput;

/** One block below the contact's for each detail, whichever source it comes from. Each is named by its position. */
export function buildContactDetailBlocks(contact: ContactDetailInput): PluginBlockOutput[] {
  // These defaults replace undefined only; a null from a source would fail at `map`.
  const { organization = {}, emails = [], phones = [], addresses = [], urls = [] } = contact;
  const { socials = [], birthday, notes, groups = [] } = contact;
  const { relatedPeople = [], nicknames = [], phoneticName, dates = [] } = contact;
  const { name, title, role, department } = organization;
  // The order of the list below is the order of the blocks. Moving a kind leaves the names of its
  // blocks as they are, since the numbers start anew for each kind.
  const makeBlock = blockMakerOf(contact);
  return [
    ...ifAny(formatOrganizationContent(organization)).map((content, index) =>
      makeBlock("organization", index, content, { organization: name, job_title: title, role, department }),
    ),
    ...emails.map(({ value, label, is_primary }, index) => {
      // `value` is renamed to `email` here and to `number` for phones, so readers of `normalized`
      // must know the key of each kind.
      const normalized = { email: value, label, is_primary };
      return makeBlock("email", index, labelled(label, value), normalized, LINK_PROPERTY_FLAGS);
    }),
    ...phones.map(({ value, label, is_primary }, index) =>
      makeBlock("phone", index, labelled(label, value), { number: value, label, is_primary }),
    ),
    ...addresses.map(({ formatted, label, structured }, index) =>
      makeBlock("address", index, labelled(label, formatted), {
        formatted,
        label,
        ...(structured && { structured }),
      }),
    ),
    ...urls.map(({ value, label }, index) =>
      makeBlock("url", index, labelled(label, value), { url: value, label }, LINK_PROPERTY_FLAGS),
    ),
    ...socials.map(({ platform, username, url }, index) => {
      // `url` may be undefined; the block has the flag for links all the same.
      const normalized = { platform, username, url };
      return makeBlock("social", index, labelled(platform, username), normalized, LINK_PROPERTY_FLAGS);
    }),
    ...ifAny(birthday).map((date, index) => makeBlock("birthday", index, date, { date })),
    ...ifAny(notes).map((text, index) => makeBlock("note", index, text, { text })),
    ...groups.map((group, index) => makeBlock("group", index, group, { group })),
    ...relatedPeople.map(({ name, label }, index) =>
      makeBlock("related", index, labelled(label, name), { name, label }),
    ),
    ...nicknames.map((nickname, index) => makeBlock("nickname", index, nickname, { nickname })),
    ...ifAny(phoneticName).map((text, index) =>
      makeBlock("phonetic-name", index, text, { phonetic_name: text }),
    ),
    ...dates.map(({ date, label }, index) =>
      makeBlock("date", index, labelled(label, date), { date, label }),
    ),
  ];
}

/** "Acme — CTO, Research", or as much of it as is known. */
export function formatOrganizationContent(organization: ContactOrganization): string | undefined {
  // Empty parts fall out before joining, so no separator stands alone: "Acme" with the title "CTO"
  // and the department "R&D" gives "CTO, R&D" first and then "Acme — CTO, R&D". Without any part
  // the joined text is empty and becomes undefined, for which no block is made.
  const { name, title, role, department } = organization;
  const position = [title, role, department].filter(Boolean).join(", ");
  return [name, position].filter(Boolean).join(" — ") || undefined;
}

/**
 * Names count positions rather than contents: the second e-mail of the contact "ada" is
 * "ada:detail:email:1". If the first one goes away, the second takes over the name with 0.
 */
function blockMakerOf({ parentSourceUid, parentCtime, parentMtime }: ContactDetailInput): MakeBlock {
  return (kind, index, content, normalized, propertyFlags = EMPTY_PROPERTY_FLAGS) => ({
    source_uid: `${parentSourceUid}:detail:${kind}:${index}`,
    content,
    ctime: parentCtime,
    mtime: parentMtime,
    structure_type: "tuple",
    is_boundary: false,
    is_entry: false,
    container: parentSourceUid,
    sequence: -1,
    metadata: {
      shape: ListShapes.item.contactDetail(kind),
      propertyFlags,
      normalized,
      processed_data: { blockType: "contact-detail", fieldType: kind },
    },
  });
}

/**
 * A list of one or none lets a single text go through the same `map` as real lists, with 0 as its
 * index. An empty text counts as unknown.
 */
function ifAny(text: string | undefined): string[] {
  return text ? [text] : [];
}

/**
 * Without a label, or with an empty one, the value stands alone, with no colon before it.
 */
function labelled(label: string | undefined, value: string): string {
  return label ? `${label}: ${value}` : value;
}

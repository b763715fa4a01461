/*
 * Turns a block into the text its vector is made from, in a way that suits its data source.
 * `findDatasourceDescriber` picks a function from a table; that function reads the metadata of the
 * block or its boundary with `valueAt`, which gives undefined for what is missing. `wrap`,
 * `joinParts` and `joinLines` drop such gaps, so a header shrinks to what is known. For data
 * sources without an entry the caller uses `composeWithTitle`.
 */
import { fromHtml } from "hast-util-from-html";
import { toText } from "hast-util-to-text";
import { withoutChatgptSigns } from "../../../../../shared/reading/chatgpt-signs.ts";
import { readParagraphText } from "../../../features/import-v2/parsing/domain-trees/apple-notes-paragraph.ts";
import { readPostText } from "../../../features/import-v2/parsing/domain-trees/build-tweet-domain-ast.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { composeWithTitle } from "./compose-with-title.ts";
import { valueAt } from "./describe-value.ts";
import { bodyTextOf, type EmbeddingTextContext } from "./embedding-text-context.ts";

/** Makes the text from which a block of one data source is embedded: a line on what it is, then what it says. */
export type DatasourceDescriber = (context: EmbeddingTextContext) => string;

/** By the ids of the data sources. */
const DESCRIBERS: Readonly<Record<string, DatasourceDescriber>> = {
  // The chat's type and name come from the first boundary, the sender and the reply from the block
  // itself.
  telegram(context) {
    const { blockMeta, boundaryChain } = context;
    const chat = boundaryChain[0]?.parsedMeta;
    return withBody(
      context,
      joinParts(
        "Telegram",
        valueAt(chat, "original", "type"),
        "message",
        wrap("from ", valueAt(blockMeta, "original", "from")),
        wrap("in '", valueAt(chat, "original", "name"), "'"),
        valueAt(blockMeta, "original", "reply_to_message_id") && "(reply)",
      ),
    );
  },

  imessage(context) {
    const { blockMeta, boundaryChain } = context;
    // `valueAt` gives text, so a `false` arrives as "false" and `??` doesn't go on to
    // `is_from_me`. That is also why the check below compares with "1" and "true".
    const sent =
      valueAt(blockMeta, "processed_data", "isFromMe") ?? valueAt(blockMeta, "original", "is_from_me");
    // Nearly every message has a `reply_to_guid`: that of the one before it.
    const reply = valueAt(blockMeta, "original", "thread_originator_guid");
    return withBody(
      context,
      joinParts(
        "iMessage",
        wrap("via ", valueAt(blockMeta, "processed_data", "service")),
        "message",
        wrap("in '", valueAt(boundaryChain[0]?.parsedMeta, "original", "display_name"), "'"),
        (sent === "1" || sent === "true") && "(sent by me)",
        reply && "(reply)",
      ),
    );
  },

  mbox(context) {
    const mail = context.boundaryChain[0]?.parsedMeta;
    const property = (name: string) => valueAt(mail, "entity", "properties", name);
    const parts = ["Email", wrap("from ", property("from")), wrap("to ", property("to"))];
    return withBody(context, attachSubject(joinParts(...parts, wrap(": ", property("subject")))));
  },

  "outlook-pst"(context) {
    const mail = context.boundaryChain[0]?.parsedMeta;
    const header = joinParts(
      "Outlook email",
      wrap("from ", valueAt(mail, "original", "senderName")),
      wrap(": ", valueAt(mail, "original", "conversationTopic")),
      wrap("[folder: ", valueAt(mail, "processed_data", "original_folder_path"), "]"),
    );
    return withBody(context, attachSubject(header));
  },

  readwise(context) {
    const property = (name: string) => valueAt(context.blockMeta, "processed_data", name);
    // An article's own text is HTML and gets only its title; highlights get the line on book,
    // author and place.
    if (property("blockType") === "content") return describeMarkup(context);
    return withBody(
      context,
      joinParts(
        "Highlight",
        wrap('from "', property("bookTitle"), '"'),
        wrap("by ", property("bookAuthor")),
        wrap("(p. ", property("location"), ")"),
        wrap("[tags: ", property("tags"), "]"),
      ),
    );
  },

  "x-twitter"({ block, blockMeta }) {
    const property = (name: string) => valueAt(blockMeta, "entity", "properties", name);
    const header = joinParts(
      "Tweet",
      property("reply_to") && "(reply)",
      property("repost_of") && "(retweet)",
      wrap("[", property("hashtags"), "]"),
    );
    return joinLines(header, readPostText(bodyTextOf(block), blockMeta));
  },

  /** Signs for citations, names and pictures say nothing. Where there is nothing else, they have to do. */
  chatgpt(context) {
    // The cleaning is passed in as `read`, so it applies to the title as well as the body before
    // the two are compared.
    return composeWithTitle(context, (block) => {
      const text = bodyTextOf(block);
      return withoutChatgptSigns(text).trim() || text;
    });
  },

  "apple-notes"({ block, boundaryChain }) {
    // The whole title is kept here, not just its first line, and a block that says exactly the
    // same appears once.
    const title = boundaryChain[0] && bodyTextOf(boundaryChain[0]);
    const text = readParagraphText(block.content) ?? bodyTextOf(block);
    return joinLines(title === text ? undefined : title, text);
  },

  /** Of a note the title alone is no markup. */
  evernote(context) {
    const isTitle = valueAt(context.blockMeta, "processed_data", "blockType") === "note";
    return isTitle ? bodyTextOf(context.block) : describeMarkup(context);
  },

  "ics-calendar"({ block, blockMeta }) {
    const property = (name: string) => valueAt(blockMeta, "processed_data", name);
    if (property("blockType") === "attachment") return block.content.trim();
    const header = joinParts(
      "Calendar event:",
      block.content.trim(),
      wrap("at ", property("location")),
      wrap("(", property("recurrence"), ")"),
    );
    // The block's content is already in the header, so the description follows in place of the
    // body.
    return joinLines(header, property("description"));
  },

  "vcf-contacts": describeContact,
  "apple-contacts-archive": describeContact,
};

export function findDatasourceDescriber(datasourceName: string): DatasourceDescriber | undefined {
  const id = DATASOURCE_ALIASES.get(datasourceName) ?? datasourceName;
  // `hasOwn` keeps a name such as `constructor` from finding what the table inherits as an object.
  return Object.hasOwn(DESCRIBERS, id) ? DESCRIBERS[id] : undefined;
}

function describeContact({ block, blockMeta }: EmbeddingTextContext): string {
  const property = (name: string) => valueAt(blockMeta, "normalized", name);
  // A single `organization` or `jobTitle` wins over the lists. The block's content leads the line,
  // so no body follows: `Contact: Hello, Mill (Baker) [ann@a]`.
  return joinParts(
    "Contact:",
    [block.content.trim(), property("organization") ?? property("organizations")].filter(Boolean).join(", "),
    wrap("(", property("jobTitle") ?? property("titles"), ")"),
    wrap("[", property("emails"), "]"),
  );
}

function joinParts(...parts: readonly (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}

/**
 * Without a value there is no prefix or suffix either, so no empty brackets are left in a header.
 */
function wrap(prefix: string, value: string | undefined, suffix = ""): string | undefined {
  return value && prefix + value + suffix;
}

/**
 * `joinParts` leaves a space before the colon. Only the first match is changed, so `Email : Bread
 * : a plan` becomes `Email: Bread : a plan`.
 */
function attachSubject(header: string): string {
  return header.replace(" : ", ": ");
}

/** Of a saved article or a note, whose blocks are HTML. What is encrypted in them says nothing. */
function describeMarkup({ block, boundaryChain }: EmbeddingTextContext): string {
  const title = boundaryChain[0] && bodyTextOf(boundaryChain[0]);
  // Has to happen before parsing, since the cipher text would otherwise be read as words of the
  // note. The match is lazy, so text between two encrypted pieces stays, and the `s` flag lets a
  // piece span lines.
  const markup = block.content.replace(/<en-crypt\b.*?<\/en-crypt>/gs, "");
  return joinLines(title, toText(fromHtml(markup, { fragment: true })).trim());
}

function withBody({ block }: EmbeddingTextContext, header: string): string {
  return joinLines(header, bodyTextOf(block));
}

/**
 * Empty lines are dropped as well, so a block without text leaves just its header.
 */
function joinLines(...lines: readonly (string | undefined)[]): string {
  return lines.filter(Boolean).join("\n");
}

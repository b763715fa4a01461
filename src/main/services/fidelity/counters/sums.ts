/*
 * Tells for one block, or one component of it, how much it adds to each counter. The tables differ
 * in what they apply to: blocks of all types, blocks of one type, or the things a block holds. The
 * functions keep no state and add nothing up themselves. They rely on describeBlock for normalised
 * names and for records that are never missing, which is why they read fields without checking.
 */
import { isRecord } from "../../../../../shared/values.ts";
import type { CountedBlock, CountedComponent } from "./counted-block.ts";
import { countElements, countWritten, isFilled, isPresent, listElements, toCount } from "./readings.ts";
import { hasTimestamp, isSegment, isTranscript } from "./transcripts.ts";

type Sum = (block: CountedBlock) => number;
type Sums = Readonly<Record<string, Sum>>;

/**
 * Makes a condition into something that can be added up: a block adds 1 at most, however many of
 * its fields meet it.
 */
const once = (holds: boolean): number => (holds ? 1 : 0);

/** Some sources list each reaction, others each kind of it with its number. */
const countReactions = (reactions: unknown): number =>
  listElements(reactions).reduce<number>(
    (sum, reaction) => sum + (isRecord(reaction) ? toCount(reaction.count ?? 1) : 1),
    0,
  );

const IMPORTED_BOOKMARKS = "chromium-bookmarks";

/** What is added up over the blocks of all types. */
export const SUMS_OF_ALL = {
  attendees: ({ properties }) => countElements(properties.attendees),
  // Three fields can name the message replied to. The first that is present decides, so a block
  // with two of them is still one reply.
  replies: ({ properties }) =>
    once(isPresent(properties.reply_to ?? properties.reply_to_message_id ?? properties.thread_originator)),
  forwards: ({ properties }) => once(isPresent(properties.forwarded_from ?? properties.forward_from)),
  reposts: ({ properties }) => once(isPresent(properties.repost_of) || properties.variant === "repost"),
  quotes: ({ properties }) => once(isPresent(properties.quote_of)),
  hashtags: ({ properties }) => countElements(properties.hashtags),
  mentions: ({ properties }) => countElements(properties.mentions),
  transcripts: (block) => once(isTranscript(block)),
  segments: (block) => once(isSegment(block)),
  // A time alone isn't enough, since blocks of other kinds may carry one too; it counts for
  // segments only.
  timestamps: (block) => once(isSegment(block) && hasTimestamp(block)),
} as const satisfies Sums;

/**
 * Shared by turns and messages, so both feed the same counters. Two speaker turns of a transcript
 * therefore also raise messageRoles by 2.
 */
const MESSAGE = {
  // A subtype such as "speaker" already tells the role, so the role property is only needed where
  // there is no subtype.
  messageRoles: ({ subtype, properties }) => once(subtype !== "" || isPresent(properties.role)),
  // The list in the metadata replaces that of the original instead of being added to it, so
  // reactions kept in both places aren't counted twice.
  messageReactions: ({ metadata, original }) => countReactions(metadata.reactions ?? original.reactions),
  toolCallTurns: ({ blockType, processed }) =>
    once(blockType === "assistant_tool_use" || processed.author_role === "tool"),
  toolResultTurns: ({ blockType }) => once(blockType === "assistant_tool_result"),
  thinkingTurns: ({ blockType }) => once(blockType === "assistant_thinking"),
} as const satisfies Sums;

/** What is added up over the blocks of one type alone. */
export const SUMS_BY_TYPE = {
  document: {
    // The count of the original comes before the entity's page_count. With neither, toCount makes
    // 0 of undefined.
    pages: ({ subtype, properties, original }) =>
      subtype === "pdf" ? toCount(original.pageCount ?? properties.page_count) : 0,
    textBearingPages: ({ subtype, original }) =>
      subtype === "pdf" ? toCount(original.textBearingPageCount) : 0,
  },
  file: {
    textFiles: ({ processed }) => once(listElements(processed.previewRenderers).includes("blockified")),
  },
  event: {
    // Either sign is enough: an event that is merely marked as recurring counts as one rule, and
    // one with both signs also as one.
    recurrenceRules: ({ properties }) =>
      once(isPresent(properties.recurrence_rule) || Boolean(properties.is_recurring)),
    // Reminders may be a list or the JSON text of one, hence countWritten instead of
    // countElements.
    alarms: ({ properties }) => countWritten(properties.reminders),
    // Filled rather than present, so that a location of blanks doesn't count.
    locations: ({ properties }) => once(isFilled(properties.location)),
    eventUrls: ({ properties }) => once(isFilled(properties.url)),
    eventDates: ({ properties }) =>
      once(isPresent(properties.start_datetime ?? properties.date ?? properties.timestamp)),
  },
  contact: {
    contactPhones: ({ properties }) => countElements(properties.phones),
    contactEmails: ({ properties }) => countElements(properties.emails),
    contactAddresses: ({ properties }) => countElements(properties.addresses),
    contactUrls: ({ properties }) => countElements(properties.urls),
    // Tells whether a contact has an organization, not how many: a list of three adds 1.
    contactOrganizations: ({ properties }) =>
      once(Array.isArray(properties.organizations) || isPresent(properties.organization)),
    // The three sources may tell of the same photos, so the largest number is taken, not the sum.
    // Two URIs, one image component and has_photo give 2; has_photo alone gives 1.
    contactPhotos: ({ properties, components }) =>
      Math.max(
        countElements(properties.photo_uris),
        components.filter(({ type }) => type === "image").length,
        once(properties.has_photo === true),
      ),
    contactBirthdays: ({ properties }) => once(isFilled(properties.birthday)),
  },
  email: {
    emailDates: ({ properties, original }) =>
      once(isPresent(properties.timestamp ?? properties.date ?? original.date)),
    // Asks for all three together: a mail with a message id and a sender but no subject adds
    // nothing.
    emailHeaders: ({ properties, original }) =>
      once(
        isPresent(properties.message_id ?? original.messageId) &&
          isPresent(properties.subject) &&
          isPresent(properties.from),
      ),
    mimeParts: ({ processed }) => toCount(processed.mimePartCount ?? 0),
  },
  post: {
    postDates: ({ properties }) => once(isPresent(properties.timestamp ?? properties.date)),
    engagementItems: ({ properties }) => once(isRecord(properties.engagement)),
  },
  highlight: {
    highlightLocations: ({ properties, processed }) =>
      once(isPresent(properties.location ?? processed.location)),
  },
  note: {
    // Blocks within a note can have the type note as well. Counting entries alone keeps a note of
    // many blocks at 1.
    notes: ({ isEntry }) => once(isEntry),
    annotations: ({ processed, blockType }) =>
      once(processed.datasource === "readwise" && blockType === "note"),
  },
  bookmark: {
    // Bookmarks from any other datasource add nothing here, nor to the two sums below.
    bookmarks: ({ processed }) => once(processed.datasource === IMPORTED_BOOKMARKS),
    bookmarkUrls: ({ processed, properties }) =>
      once(processed.datasource === IMPORTED_BOOKMARKS && isFilled(properties.url)),
    bookmarkDates: ({ processed, properties }) =>
      once(
        processed.datasource === IMPORTED_BOOKMARKS &&
          isFilled(properties.saved_at ?? processed.date_added_utc ?? processed.saved_at),
      ),
  },
  collection: {
    // All three conditions must hold. The block_type read here is a field of the processed data
    // and is compared as written, unlike the normalised blockType of the block.
    bookmarkFolders: ({ subtype, processed }) =>
      once(
        processed.datasource === IMPORTED_BOOKMARKS &&
          subtype === "bookmark-collection" &&
          processed.block_type === "chromium-folder",
      ),
  },
  turn: MESSAGE,
  message: MESSAGE,
} as const satisfies Readonly<Record<string, Sums>>;

/**
 * In lower case, because the component types were normalised before they are looked up.
 */
const MEDIA_TYPES = new Set(["image", "video", "audio", "file", "pdf"]);
const LINK_TYPES = new Set(["link", "bookmark"]);

/** What is added up over the things that blocks hold. */
export const SUMS_OF_COMPONENTS = {
  // Either sign makes a tool call, but the flag must be true itself; a text "true" doesn't count.
  toolCalls: ({ subtype, metadata }) => once(subtype === "claude-tool" || metadata.is_tool_use === true),
  toolResults: ({ subtype, metadata }) =>
    once(subtype === "claude-tool-result" || metadata.is_tool_result === true),
  thinkingBlocks: ({ subtype }) => once(subtype === "claude-thinking"),
  artifacts: ({ subtype }) => once(subtype === "claude-artifact"),
  // A component whose type and role both say citation still adds 1.
  citedComponents: ({ type, role }) => once(type === "citation" || role === "citation"),
  reactionComponents: ({ type }) => once(type === "reaction"),
  mediaComponents: ({ type }) => once(MEDIA_TYPES.has(type)),
  linkComponents: ({ type }) => once(LINK_TYPES.has(type)),
} as const satisfies Readonly<Record<string, (component: CountedComponent) => number>>;

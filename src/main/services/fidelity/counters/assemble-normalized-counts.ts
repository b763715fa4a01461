/*
 * Turns counts by type and the figures of a tally into one flat set of numbers. Where a thing may
 * be recorded in more than one way, the larger count is taken, since adding them could count it
 * twice. Counts of different things that belong under one name are added instead. The tally has to
 * be complete before this is called, as its figures are read once and copied.
 */
import type { BlockTally } from "./block-tally.ts";
import type { NormalizedCounts } from "./normalized-counts.ts";
import type { TypeCounts } from "./type-counts.ts";

/**
 * Both the list items and the paragraphs are counted by this set, so a spelling added here raises
 * both.
 */
const LIST_ITEMS = new Set([
  "list-item",
  "listitem",
  "ordered-list-item",
  "unordered-list-item",
  "task-list-item",
]);

/**
 * The hyphen matters: "heading-2" counts, "headings" does not.
 */
const isHeading = (variant: string): boolean => variant === "heading" || variant.startsWith("heading-");
/**
 * Headings and list items are paragraphs too. Two plain paragraphs, one "heading-1" and three
 * "list-item" give 6 paragraphs, 1 heading and 3 list items, so these figures must not be added
 * up.
 */
const isParagraph = (variant: string): boolean =>
  variant === "paragraph" || isHeading(variant) || LIST_ITEMS.has(variant);

/** Some importers write a block for each thing, others list the things in the block that holds them. */
export function assembleNormalizedCounts(
  types: TypeCounts,
  tally: BlockTally,
  nestedBlocks: number,
): NormalizedCounts {
  const ofType = (name: string) => types.get("type", name);
  const ofSubtype = (name: string) => types.get("subtype", name);
  const ofBlockType = (name: string) => types.get("blockType", name);
  // Symlinks are taken off the files below: 10 files and 3 symlinks leave 7. Should there be more
  // symlinks than files, the result stops at 0.
  const symlinks = ofSubtype("symlink");
  const headings = types.sum("variant", isHeading);
  // Used twice: as a figure of its own, and against the media components for resourceLike. With 4
  // attachments and 6 media components, resourceLike is 6, not 10.
  const attachments = Math.max(ofType("attachment"), ofBlockType("attachment"));
  const mediaComponents = tally.get("mediaComponents");
  // With 3 blocks of type "link" and 5 listed link components, links is 5. A tally figure that
  // failed reads as 0, so the count by type still stands in such a pair. URLs of events and of
  // bookmarks are added, as they come from different things. Rows are counted by "csv-row" where
  // that subtype occurs, and by "record" only otherwise.
  return {
    blocks: nestedBlocks,
    documents: ofType("document"),
    sourceItems: ofSubtype("readwise-source"),
    textFiles: tally.get("textFiles"),
    files: Math.max(0, ofType("file") - symlinks),
    folders: Math.max(
      ofSubtype("filesystem-folder"),
      tally.get("folderPaths"),
      ofBlockType("folder"),
      ofSubtype("apple-notes-folder"),
    ),
    symlinks,
    rows: types.has("subtype", "csv-row") ? ofSubtype("csv-row") : ofType("record"),
    columns: tally.get("columns"),
    pages: tally.get("pages"),
    textBearingPages: tally.get("textBearingPages"),
    logicalBlocks: ofType("documentblock"),
    paragraphs: types.sum("variant", isParagraph),
    headings: Math.max(ofBlockType("heading"), headings),
    listItems: types.sum("variant", (variant) => LIST_ITEMS.has(variant)),
    tables: Math.max(types.get("variant", "table"), ofBlockType("table"), ofSubtype("apple-notes-table")),
    frontmatter: ofBlockType("frontmatter"),
    emails: ofType("email"),
    calendarEvents: ofType("event"),
    calendars: Math.max(ofSubtype("export-archive"), ofBlockType("calendar")),
    recurrenceRules: tally.get("recurrenceRules"),
    attendees: tally.get("attendees"),
    alarms: tally.get("alarms"),
    locations: tally.get("locations"),
    urls: tally.get("eventUrls") + tally.get("bookmarkUrls"),
    eventDates: tally.get("eventDates"),
    transcripts: tally.get("transcripts"),
    segments: tally.get("segments"),
    speakers: tally.get("speakers"),
    timestamps: tally.get("timestamps"),
    bookmarkFolders: tally.get("bookmarkFolders"),
    bookmarks: tally.get("bookmarks"),
    bookmarkDates: tally.get("bookmarkDates"),
    highlights: ofType("highlight"),
    annotations: tally.get("annotations"),
    sourceAuthors: tally.get("sourceAuthors"),
    highlightLocations: tally.get("highlightLocations"),
    contacts: ofType("contact"),
    contactPhones: tally.get("contactPhones"),
    contactEmails: tally.get("contactEmails"),
    contactAddresses: tally.get("contactAddresses"),
    contactUrls: tally.get("contactUrls"),
    contactOrganizations: tally.get("contactOrganizations"),
    contactPhotos: tally.get("contactPhotos"),
    contactBirthdays: tally.get("contactBirthdays"),
    posts: ofType("post"),
    conversations: ofType("conversation"),
    // What happened in a chat stands between its messages.
    messages: ofType("turn") + ofType("message") + ofSubtype("imessage-system-event"),
    messageRoles: tally.get("messageRoles"),
    participants: tally.get("listedParticipants") + tally.get("emailAddresses"),
    threads: tally.get("threads"),
    emailDates: tally.get("emailDates"),
    emailHeaders: tally.get("emailHeaders"),
    mimeParts: tally.get("mimeParts"),
    toolCalls: Math.max(tally.get("toolCalls"), tally.get("toolCallTurns")),
    toolResults: Math.max(tally.get("toolResults"), tally.get("toolResultTurns")),
    citations: Math.max(ofType("citation"), tally.get("citedComponents")),
    thinkingBlocks: Math.max(tally.get("thinkingBlocks"), tally.get("thinkingTurns")),
    replies: tally.get("replies"),
    forwards: tally.get("forwards"),
    reposts: tally.get("reposts"),
    quotes: tally.get("quotes"),
    reactions: Math.max(ofType("reaction"), tally.get("reactionComponents"), tally.get("messageReactions")),
    hashtags: tally.get("hashtags"),
    mentions: tally.get("mentions"),
    postDates: tally.get("postDates"),
    engagementItems: tally.get("engagementItems"),
    projects: ofSubtype("claude-project"),
    projectDocuments: ofSubtype("claude-document"),
    artifacts: tally.get("artifacts"),
    attachments,
    notes: tally.get("notes"),
    tags: Math.max(ofType("tag"), tally.get("listedTags")),
    links: Math.max(ofType("link"), tally.get("linkComponents")),
    hierarchyEdges: nestedBlocks,
    mediaComponents,
    resourceLike: Math.max(attachments, mediaComponents),
  };
}

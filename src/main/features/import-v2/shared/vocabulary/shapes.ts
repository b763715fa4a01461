/**
 * What a block is, from general to specific: the view that opens it, whether it is a container, an entry or an
 * item, the thing itself, and variants of it.
 */
export type Shape = string[];

type Variants = readonly string[];

export const DocumentShapes = {
  container: {
    file: (): Shape => ["document", "container", "file"],
    note: (variants: Variants = []): Shape => ["document", "container", "note", ...variants],
    heading: (): Shape => ["document", "container", "heading"],
    table: (): Shape => ["document", "container", "table"],
    tableRow: (): Shape => ["document", "container", "table-row"],
    project: (): Shape => ["document", "container", "project"],
  },
  /** Entries of their source that open as documents. */
  entry: {
    email: (variant?: string): Shape => ["document", "entry", "email", ...(variant ? [variant] : [])],
    event: (variants: Variants = []): Shape => ["document", "entry", "event", ...variants],
  },
  item: {
    paragraph: (): Shape => ["document", "item", "paragraph"],
    heading: (): Shape => ["document", "item", "heading"],
    listItem: (): Shape => ["document", "item", "list-item"],
    codeBlock: (): Shape => ["document", "item", "code-block"],
    blockquote: (): Shape => ["document", "item", "blockquote"],
    callout: (): Shape => ["document", "item", "callout"],
    tableCell: (): Shape => ["document", "item", "table-cell"],
    draft: (): Shape => ["document", "item", "draft"],
    frontmatter: (): Shape => ["document", "item", "frontmatter"],
    thematicBreak: (): Shape => ["document", "item", "thematic-break"],
    emailEnvelope: (): Shape => ["document", "item", "email-envelope"],
  },
} as const;

export const EmailVariants = {
  RECEIVED: "received",
  SENT: "sent",
  REPLY: "reply",
  FORWARD: "forward",
  MAILING_LIST: "mailing-list",
} as const;

export const EventVariants = { RECURRING: "recurring", ALL_DAY: "all-day", MEETING: "meeting" } as const;

export const CalendarShapes = {
  container: { archive: (): Shape => ["calendar", "container", "archive"] },
  entry: { event: DocumentShapes.entry.event },
} as const;

const message =
  (role: string) =>
  (variants: Variants = []): Shape => ["chat", "turn", "message", role, ...variants];

export const ChatShapes = {
  container: {
    conversation: (): Shape => ["chat", "container", "conversation"],
    transcript: (): Shape => ["chat", "container", "transcript"],
  },
  turn: {
    message: {
      user: message("user"),
      assistant: message("assistant"),
      system: message("system"),
      tool: message("tool"),
      direct: message("direct"),
      group: message("group"),
      broadcast: message("broadcast"),
      forward: message("forward"),
      reply: message("reply"),
    },
    segment: {
      speakerKnown: (): Shape => ["chat", "turn", "segment", "speaker-known"],
      speakerUnknown: (): Shape => ["chat", "turn", "segment", "speaker-unknown"],
    },
  },
} as const;

/** What a message of an assistant holds besides its text. */
export const AssistantShapeTags = {
  THINKING: "thinking",
  ARTIFACTS: "artifacts",
  TOOL_USE: "tool-use",
} as const;

export const DialogicShapes = {
  turn: { annotation: { inline: (): Shape => ["dialogic", "turn", "annotation", "inline"] } },
} as const;

export const ListShapes = {
  container: {
    archive: (): Shape => ["list", "container", "archive"],
    /** A highlight with notes. */
    highlight: (): Shape => ["list", "container", "highlight"],
    source: (): Shape => ["list", "container", "source"],
  },
  item: {
    account: (variants: Variants = []): Shape => ["list", "item", "account", ...variants],
    bookmark: (): Shape => ["list", "item", "bookmark"],
    contact: (variants: Variants = []): Shape => ["list", "item", "contact", ...variants],
    contactDetail: (kind: string): Shape => ["list", "item", "contact-detail", kind],
    highlight: (): Shape => ["list", "item", "highlight"],
    note: (): Shape => ["list", "item", "note"],
  },
} as const;

export const OutlineShapes = {
  container: {
    page: (variants: Variants = []): Shape => ["outline", "container", "page", ...variants],
    block: (): Shape => ["outline", "container", "block"],
  },
} as const;

export const StructuralShapes = {
  container: { folder: (): Shape => ["structural", "container", "folder"] },
  leaf: {
    file: (): Shape => ["structural", "leaf", "file"],
    symlink: (): Shape => ["structural", "leaf", "symlink"],
  },
} as const;

export const PostVariants = {
  TEXT: "text",
  MEDIA: "media",
  REPLY: "reply",
  REPOST: "repost",
  QUOTE: "quote",
} as const;
export type PostVariant = (typeof PostVariants)[keyof typeof PostVariants];

/** What a message between people holds. */
export const MessageVariants = { TEXT: "text", MEDIA: "media", TEXT_AND_MEDIA: "text-and-media" } as const;
export type MessageVariant = (typeof MessageVariants)[keyof typeof MessageVariants];

export const TimelineShapes = {
  container: { archive: (): Shape => ["timeline", "container", "archive"] },
  entry: {
    feed: (): Shape => ["timeline", "entry", "feed"],
    post: (variants: Variants = []): Shape => ["timeline", "entry", "post", ...variants],
  },
} as const;

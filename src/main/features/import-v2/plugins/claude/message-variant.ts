/*
 * Sorts a message into exactly one variant by trying a table of rules from the highest priority
 * down. Small factories build the conditions from the sender, the raw content entries and the
 * attached files, and the table pairs each condition with a variant and a priority. The table is
 * sorted once when the module loads; detection takes the first rule that fits, and the diagnostic
 * listing keeps all that fit. The conditions only read the message, so they can run in any order.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import type { ClaudeMessage, ContentEntry } from "./export-records.ts";
import { entriesOf, isArtifactCall } from "./message-content.ts";
import { type ToolFamily, toolFamilyOf } from "./tool-families.ts";

/**
 * The order of the names has no effect. A name added here also needs a rule below, and the
 * compiler doesn't notice when that is missing.
 */
export type ClaudeMessageVariant =
  | "empty-message"
  | "assistant-with-token-budget"
  | "assistant-with-errors"
  | "assistant-code-artifact"
  | "assistant-react-artifact"
  | "assistant-mermaid-artifact"
  | "assistant-markdown-artifact"
  | "assistant-html-artifact"
  | "assistant-svg-artifact"
  | "assistant-unknown-artifact"
  | "assistant-with-thinking-and-tools"
  | "assistant-with-thinking"
  | "assistant-with-web-tools"
  | "assistant-with-database-tools"
  | "assistant-with-notion-tools"
  | "assistant-with-file-tools"
  | "assistant-with-knowledge-tools"
  | "assistant-with-voice-note"
  | "user-with-documents"
  | "user-with-images"
  | "user-plain-text"
  | "assistant-plain-text";

export interface ClaudeVariantRule {
  readonly variant: ClaudeMessageVariant;
  /**
   * Higher wins; left out, it counts as 0, both in sorting and in the listing of matches.
   */
  readonly priority?: number;
  readonly matches: (message: ClaudeMessage) => boolean;
}

type Condition = ClaudeVariantRule["matches"];

/**
 * The sender is compared first, so the condition runs only for messages of that side.
 */
const from =
  (sender: "assistant" | "human", condition: Condition): Condition =>
  (message) =>
    message.sender === sender && condition(message);

/**
 * Looks at the raw content, not at entriesOf, so it doesn't see a text entry made from the whole
 * text of a message. Missing content fits nothing.
 */
const has =
  (test: (entry: ContentEntry) => boolean): Condition =>
  ({ content }) =>
    content?.some(test) ?? false;

const hasType = (type: string): Condition => has((entry) => entry.type === type);

/**
 * The type must match exactly. An artifact with any other type, or without a usable input, is left
 * to the unknown artifact rule, whose priority of 55 lies below the 60 of the known types.
 */
const hasArtifact = (type: string): Condition =>
  has((entry) => isArtifactCall(entry) && isRecord(entry.input) && entry.input.type === type);

/**
 * Results count as well as calls, so a message that holds only the result of a tool still fits. A
 * message can fit several families; the one listed first in the rules then decides.
 */
const usesTools = (family: ToolFamily): Condition =>
  has(
    ({ type, name, integration_name }) =>
      (type === "tool_use" || type === "tool_result") &&
      toolFamilyOf(name ?? "", integration_name ?? "") === family,
  );

const thinks = hasType("thinking");

/**
 * Goes through entriesOf, so a message whose text is told only as a whole isn't empty. An entry of
 * another type, such as a thought, also makes it non-empty, as does a single attachment or file.
 * No entries at all count as empty, whoever sent the message.
 */
const isEmpty: Condition = (message) =>
  entriesOf(message).every(({ type, text }) => (type === "text" || type === "voice_note") && !text?.trim()) &&
  !message.attachments?.length &&
  !message.files?.length;

/** The kinds of the files that came with a message. */
const attachedKinds = ({ attachments, files }: ClaudeMessage): string[] => [
  ...(attachments ?? []).map(({ file_type }) => file_type ?? ""),
  ...(files ?? []).map(({ file_type, file_kind }) => file_type || file_kind || ""),
];

/**
 * Fits a full type such as image/png as well as the bare kind image. A file without any kind
 * arrives as an empty string and so counts as a document.
 */
const isImage = (kind: string): boolean => kind.startsWith("image");

/** Of rules with the same priority the first one decides. */
export const ClaudeVariantRules: readonly ClaudeVariantRule[] = [
  { variant: "empty-message", priority: 100, matches: isEmpty },
  {
    variant: "assistant-with-token-budget",
    priority: 90,
    matches: from("assistant", hasType("token_budget")),
  },
  {
    variant: "assistant-with-errors",
    priority: 85,
    matches: from(
      "assistant",
      has(({ type, is_error }) => type === "tool_result" && is_error === true),
    ),
  },
  ...(
    [
      ["assistant-code-artifact", "application/vnd.ant.code"],
      ["assistant-react-artifact", "application/vnd.ant.react"],
      ["assistant-mermaid-artifact", "application/vnd.ant.mermaid"],
      ["assistant-markdown-artifact", "text/markdown"],
      ["assistant-html-artifact", "text/html"],
      ["assistant-svg-artifact", "image/svg+xml"],
    ] as const
  ).map(([variant, type]) => ({ variant, priority: 60, matches: from("assistant", hasArtifact(type)) })),
  { variant: "assistant-unknown-artifact", priority: 55, matches: from("assistant", has(isArtifactCall)) },
  {
    variant: "assistant-with-thinking-and-tools",
    priority: 55,
    matches: from("assistant", (message) => thinks(message) && hasType("tool_use")(message)),
  },
  { variant: "assistant-with-thinking", priority: 40, matches: from("assistant", thinks) },
  ...(
    [
      ["assistant-with-web-tools", "web"],
      ["assistant-with-database-tools", "database"],
      ["assistant-with-notion-tools", "notion"],
      ["assistant-with-file-tools", "files"],
      ["assistant-with-knowledge-tools", "knowledge"],
    ] as const
  ).map(([variant, family]) => ({ variant, priority: 50, matches: from("assistant", usesTools(family)) })),
  { variant: "assistant-with-voice-note", priority: 50, matches: from("assistant", hasType("voice_note")) },
  {
    variant: "user-with-documents",
    priority: 50,
    matches: from("human", (message) => attachedKinds(message).some((kind) => !isImage(kind))),
  },
  {
    variant: "user-with-images",
    priority: 50,
    matches: from("human", (message) => attachedKinds(message).some(isImage)),
  },
  {
    variant: "user-plain-text",
    priority: 10,
    matches: from("human", (message) => attachedKinds(message).length === 0),
  },
  { variant: "assistant-plain-text", priority: 0, matches: from("assistant", () => true) },
];

/**
 * Sorting into a new array leaves the exported rules in their written order. The sort is stable,
 * which is what lets the first of two equal rules win: a message with documents and images fits
 * both rules at 50 and becomes user-with-documents.
 */
const BY_PRIORITY = ClaudeVariantRules.toSorted((one, other) => (other.priority ?? 0) - (one.priority ?? 0));

/** Tells what kind of message it is. */
export const ClaudeMessageVariantDetector = {
  detect(message: ClaudeMessage): ClaudeMessageVariant {
    const rule = BY_PRIORITY.find(({ matches }) => matches(message));
    // A message that isn't empty and whose sender is neither human nor assistant fits no rule and
    // ends up as assistant-plain-text.
    return rule?.variant ?? (message.sender === "human" ? "user-plain-text" : "assistant-plain-text");
  },

  /** For diagnostics. */
  getAllMatches(message: ClaudeMessage) {
    // The first element carries the variant that detect returns; the list is empty where detect
    // has to fall back.
    return BY_PRIORITY.filter(({ matches }) => matches(message)).map(({ variant, priority = 0 }) => ({
      variant,
      priority,
    }));
  },
};

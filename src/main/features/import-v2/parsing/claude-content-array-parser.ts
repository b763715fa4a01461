/*
 * Flattens the content parts of a Claude message into one string and a list of annotations whose
 * start and end are offsets in that string. Texts become a syntax tree that is walked recursively,
 * while thinking and tool parts are written directly. All steps share content and annotations: a
 * step notes the current length as its start, appends its marker and text, and adds its annotation
 * last. Content may therefore only grow at its end while parse() runs.
 */
import type { Nodes } from "mdast";
import { isRecord, type PlainRecord, textOf } from "../../../../../shared/values.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { ANNOTATION_TYPES, BLOCK_MARKER, vendorAnnotationType } from "./annotation-types.ts";
import type { AnnotatedText } from "./ast-walker.ts";
import { buildTypedTextTree } from "./build-typed-text-tree.ts";
import { parseMarkdown } from "./markdown/parse-markdown.ts";
import { parseToken } from "./parse-token.ts";
import { prepareBlockText } from "./prepare-block-text.ts";
import { withoutAbsent } from "./without-absent.ts";

export interface ContentArrayOptions {
  /** A person typed the texts, so they are no markdown. */
  readonly isTyped?: boolean;
}

type Attributes = Record<string, unknown>;
type Described = readonly [type: string, attributes?: Attributes];

/** Turns the parts of a message of Claude into one annotated text, in which they follow each other directly. */
export class ClaudeContentArrayParser {
  content = "";
  annotations: AnnotationRecord[] = [];
  readonly contentArray: readonly unknown[];
  readonly #isTyped: boolean;

  constructor(contentArray: readonly unknown[], { isTyped = false }: ContentArrayOptions = {}) {
    this.contentArray = contentArray;
    this.#isTyped = isTyped;
  }

  parse(): AnnotatedText {
    // A second call starts afresh, and the new array leaves the result of an earlier call as it
    // was.
    this.content = "";
    this.annotations = [];
    // Entries that are no records are skipped, and a record of an unknown type adds neither text
    // nor annotation.
    for (const block of this.contentArray) if (isRecord(block)) this.#processContentBlock(block);
    return { content: this.content, annotations: this.annotations };
  }

  #processContentBlock(block: PlainRecord): void {
    switch (block.type) {
      case "text":
      case "voice_note":
        this.#processTextBlock(textOf(block.text));
        break;
      case "thinking":
        this.#processThinkingBlock(block);
        break;
      case "tool_use":
        this.#processToolUseBlock(block);
        break;
      case "tool_result":
        this.#processToolResultBlock(block);
        break;
    }
  }

  #processTextBlock(text: string): void {
    if (text === "") return;
    const prepared = prepareBlockText(text);
    const { children } = this.#isTyped ? buildTypedTextTree(prepared) : parseMarkdown(prepared);
    for (const node of children ?? []) this.#processMdastNode(node as Nodes);
  }

  /**
   * Walks a node depth first. Block nodes get a marker before their contents, inline ones don't:
   * "Hello **world**" becomes a marker and 11 characters, with strong from 7 to 12 and the
   * paragraph from 0 to 12. Children close before their parent, so inner annotations come first in
   * the list.
   */
  #processMdastNode(node: Nodes): void {
    if (node.type === "text") {
      this.content += node.value;
      return;
    }
    if (node.type === "image") {
      const { url, alt, title } = node;
      this.#addObject("image", [
        ANNOTATION_TYPES.MEDIA,
        { src: url || undefined, alt: alt ?? undefined, title: title ?? undefined },
      ]);
      return;
    }
    const start = this.content.length;
    const block = describeBlock(node);
    if (block) this.#mark(`${node.type}_open`);
    if ("children" in node) for (const child of node.children) this.#processMdastNode(child);
    else if ("value" in node) this.content += node.value;
    // A node of a kind that neither function describes still hands on its text, but gets no
    // annotation.
    this.#annotate(start, block ?? describeInline(node));
  }

  #processThinkingBlock({ thinking, start_timestamp, stop_timestamp }: PlainRecord): void {
    const start = this.content.length;
    const fullContent = textOf(thinking);
    this.#mark("thinking_open");
    this.content += fullContent;
    const times = { startTimestamp: start_timestamp, stopTimestamp: stop_timestamp };
    // The length leaves out the marker: for "abc" it is 3, though the annotation covers 4
    // characters.
    const attributes = { fullContent, contentLength: fullContent.length, ...times };
    this.#annotate(start, [ANNOTATION_TYPES.THINKING_BLOCK, attributes]);
  }

  #processToolUseBlock({ id, name, input }: PlainRecord): void {
    // An empty object still counts as input and gives "{}"; missing or other falsy input leaves
    // inputJson undefined.
    const inputJson = input ? JSON.stringify(input) : undefined;
    this.#addObject("tool_use", ["tool_use", { toolName: name ?? "unknown", toolUseId: id, inputJson }]);
  }

  #processToolResultBlock({ tool_use_id, name, is_error, content }: PlainRecord): void {
    const start = this.content.length;
    this.content += BLOCK_MARKER;
    for (const item of Array.isArray(content) ? content : []) {
      if (isRecord(item)) this.#processNestedContent(item);
    }
    // Pushed after the nested contents, so its start is lower than that of the tokens they added:
    // annotations are not sorted by start.
    this.annotations.push(parseToken(start, "tool_result"));
    const attributes = { toolName: name, toolUseId: tool_use_id, isError: is_error ?? false };
    this.#annotate(start, ["tool_result", attributes]);
  }

  #processNestedContent({ type, text, title, url, is_citable, file_uuid }: PlainRecord): void {
    if (type === "text") {
      this.content += textOf(text);
    } else if (type === "knowledge") {
      const start = this.content.length;
      this.content += BLOCK_MARKER + textOf(text);
      this.annotations.push(parseToken(start, "knowledge"));
      this.#annotate(start, [ANNOTATION_TYPES.CITATION_MARKER, { title, url, isCitable: is_citable }]);
    } else if (type === "image") {
      this.#addObject("image", [ANNOTATION_TYPES.MEDIA, { fileUuid: file_uuid }]);
    }
  }

  /**
   * An object has no text of its own, so its annotation covers exactly the marker.
   */
  #addObject(reason: string, described: Described): void {
    const start = this.content.length;
    this.#mark(reason);
    this.#annotate(start, described);
  }

  #mark(reason: string): void {
    // The token takes the length before the marker is appended and so covers the marker; in the
    // other order it would point behind it.
    this.annotations.push(parseToken(this.content.length, reason));
    this.content += BLOCK_MARKER;
  }

  #annotate(start: number, described: Described | undefined): void {
    if (!described) return;
    const [type, attributes = {}] = described;
    this.annotations.push({
      type: vendorAnnotationType(type),
      start,
      end: this.content.length,
      attributes: withoutAbsent(attributes),
    });
  }
}

/**
 * The answer also decides on the marker: #processMdastNode sets one just for the kinds described
 * here, so moving a kind to describeInline shifts the offsets of whatever follows.
 */
function describeBlock(node: Nodes): Described | undefined {
  switch (node.type) {
    case "paragraph":
      return [ANNOTATION_TYPES.PARAGRAPH];
    case "heading":
      return [ANNOTATION_TYPES.HEADING, { level: node.depth || 1 }];
    case "blockquote":
      return [ANNOTATION_TYPES.BLOCKQUOTE];
    case "code": {
      const language = node.lang || undefined;
      return [ANNOTATION_TYPES.FENCE, { info: language, language }];
    }
    case "list": {
      const ordered = node.ordered === true;
      // A list from "4." gives 4 and one from "0." gives 0, while a list that begins at 1, or has
      // no numbers, gets no start.
      const start = ordered && node.start !== 1 ? (node.start ?? undefined) : undefined;
      return [ordered ? ANNOTATION_TYPES.ORDERED_LIST : ANNOTATION_TYPES.BULLET_LIST, { ordered, start }];
    }
    case "listItem":
      return [ANNOTATION_TYPES.LIST_ITEM];
    case "table":
      return [ANNOTATION_TYPES.TABLE];
    case "tableRow":
      return [ANNOTATION_TYPES.TABLE_ROW];
    case "tableCell":
      return [ANNOTATION_TYPES.TABLE_CELL];
    case "thematicBreak":
      return [ANNOTATION_TYPES.HORIZONTAL_RULE];
  }
}

function describeInline(node: Nodes): Described | undefined {
  switch (node.type) {
    case "strong":
      return [ANNOTATION_TYPES.STRONG];
    case "emphasis":
      return [ANNOTATION_TYPES.EMPHASIS];
    case "delete":
      return [ANNOTATION_TYPES.DELETE];
    case "link":
      return [ANNOTATION_TYPES.LINK, { url: node.url, title: node.title ?? null }];
    case "inlineCode":
      return [ANNOTATION_TYPES.CODE_INLINE];
    case "formula":
      return [ANNOTATION_TYPES.FORMULA];
  }
}

import { vendorAnnotationType } from "../../../features/import-v2/parsing/annotation-types.ts";
import { meansLineEnds } from "../../../features/import-v2/parsing/means-line-ends.ts";
import type { AnnotationChild, AnnotationNode } from "./annotation-node.ts";
import { normalizeAnnotationAttributes } from "./annotation-records.ts";
import {
  type AnnotationNote,
  type AnnotationRenderResult,
  toLossinessLevel,
  toReversibility,
} from "./annotation-render-result.ts";
import { CHILDREN_ONLY_TYPES, CODE_TYPES } from "./annotation-vocabulary.ts";
import { escapeLineStarts, keepLineEnds } from "./escape-markdown.ts";
import { escapeText } from "./escape-text.ts";
import { breakXmlLines } from "./escape-xml.ts";
import type { ExportTransformerRegistry } from "./export-transformer-registry.ts";
import { joinMarkdownInline } from "./join-markdown-inline.ts";
import type { TransformContext } from "./transform-context.ts";

/** What the importer can tell is needed to restore what no format has a place for. */
const RECOVERY_HINT = "Re-import from original source";
const MISSING_RULE_SCORE = 0.1;
/** Rules for mere text, which say nothing about a block. */
const TEXT_RULE = /^text(?:-to-|$)/;
/** Stands for a line end inside of code, so that nobody takes what follows for the beginning of a line. */
const CODE_LINE_END = "\uFDD1";

/** Two blanks, a backslash or a tag. */
const MARKDOWN_BREAK = /(?: {2}|\\)\r?\n(?=[ \t]*\S)|<br\s*\/?>/i;

const LIST_ITEM = vendorAnnotationType("list_item");
const LIST_TYPES = new Set(["bullet_list", "ordered_list"].map(vendorAnnotationType));
/** Their text never stands at the beginning of a line. */
const MARKED_LINES = new Set(["heading", "table_cell"].map(vendorAnnotationType));
const TABLE = vendorAnnotationType("table");
const TABLE_ROW = vendorAnnotationType("table_row");

interface WrittenBlock {
  readonly text: string;
  /** None for a line that lies in no block of its own. */
  readonly type?: string;
}

/** Writes the annotated text of one block, and remembers what got lost on the way. */
export class AnnotationWriter {
  readonly #registry: ExportTransformerRegistry;
  readonly #context: TransformContext;
  readonly #ruleIds = new Set<string>();
  readonly #recoveryHints = new Set<string>();
  readonly #notes = new Map<string, AnnotationNote>();
  readonly #meansLineEnds: boolean;
  #lossinessScore = 0;

  /** `source` is the text as it was imported, with its marks. */
  constructor(registry: ExportTransformerRegistry, context: TransformContext, source = "") {
    this.#registry = registry;
    this.#context = context;
    this.#meansLineEnds =
      meansLineEnds(context.currentBlock.metadata, context.sourceFormat) || MARKDOWN_BREAK.test(source);
  }

  /** Text in blocks, each of which is set apart from its neighbours. */
  writeTree(children: readonly AnnotationChild[]): AnnotationRenderResult {
    return this.#finish(this.#writeChildren(children, undefined));
  }

  /** Text whose line ends stand where they belong already. */
  writeSpan(children: readonly AnnotationChild[]): AnnotationRenderResult {
    return this.#finish(this.#writeInline(children, false));
  }

  #writeChildren(children: readonly AnnotationChild[], parent: AnnotationNode | undefined): string {
    const isCode = parent !== undefined && CODE_TYPES.has(parent.type);
    if (parent && (isCode || parent.kind !== "block")) return this.#writeInline(children, isCode);
    const blocks: WrittenBlock[] = [];
    let line: AnnotationChild[] = [];
    const endLine = () => {
      const text = this.#writeLine(line, parent);
      if (text !== "") blocks.push({ text });
      line = [];
    };
    for (const child of children) {
      if (typeof child === "string" || child.kind !== "block") {
        line.push(child);
        continue;
      }
      endLine();
      const text = this.#putIntoList(trimLineEnds(this.#writeNode(child)), child, parent);
      if (text !== "") blocks.push({ text, type: child.type });
    }
    endLine();
    return blocks.reduce(
      (written, block, index) =>
        written + (index > 0 ? this.#separatorBefore(block, parent) : "") + block.text,
      "",
    );
  }

  /** Word has items without a list around them, for which readers refuse a whole note. */
  #putIntoList(text: string, { type }: AnnotationNode, parent: AnnotationNode | undefined): string {
    const isStray = type === LIST_ITEM && parent && !LIST_TYPES.has(parent.type);
    return isStray && this.#context.targetFormat === "enex" ? `<ul>${text}</ul>` : text;
  }

  #writeLine(children: readonly AnnotationChild[], parent: AnnotationNode | undefined): string {
    const text = this.#writeInline(children, false).trim();
    const { targetFormat } = this.#context;
    if (targetFormat === "enex") return breakXmlLines(text);
    if (targetFormat !== "markdown" || MARKED_LINES.has(parent?.type ?? "")) return text;
    const lines = escapeLineStarts(text);
    return this.#meansLineEnds ? keepLineEnds(lines) : lines;
  }

  #writeInline(children: readonly AnnotationChild[], isCode: boolean): string {
    const { targetFormat } = this.#context;
    const pieces = children
      .map((child) =>
        typeof child === "string" ? escapeText(child, targetFormat, isCode) : this.#writeNode(child),
      )
      .filter((piece) => piece !== "");
    return targetFormat === "markdown" && !isCode ? joinMarkdownInline(pieces) : pieces.join("");
  }

  #separatorBefore({ type = "" }: WrittenBlock, parent: AnnotationNode | undefined): string {
    if (this.#context.targetFormat === "enex" || parent?.type === TABLE_ROW) return "";
    if (parent?.type === TABLE || (parent?.type === LIST_ITEM && LIST_TYPES.has(type))) return "\n";
    if (parent && LIST_TYPES.has(parent.type)) return parent.attributes.isLoose === true ? "\n\n" : "\n";
    return "\n\n";
  }

  #writeNode(node: AnnotationNode): string {
    const { type, kind } = node;
    const text = this.#writeChildren(node.children, node);
    if (CHILDREN_ONLY_TYPES.has(type) || (kind === "mark" && type === LIST_ITEM && text === "")) return text;
    const output = this.#applyRule(node, text);
    return kind === "mark" && CODE_TYPES.has(type) ? output.replaceAll("\n", CODE_LINE_END) : output;
  }

  #applyRule({ type, storedType, attributes, range }: AnnotationNode, text: string): string {
    const { start, end } = range ?? { start: 0, end: text.length };
    const { targetFormat } = this.#context;
    const annotation = {
      type,
      start,
      end,
      attributes: normalizeAnnotationAttributes(type, attributes),
      text,
    };
    const { output, metadata } = this.#registry.transform(annotation, targetFormat, [text], this.#context);
    const rule = this.#registry.getRule(type, targetFormat);
    if (rule) {
      this.#ruleIds.add(rule.id);
      this.#lossinessScore = Math.max(this.#lossinessScore, rule.lossinessScore);
      if (rule.recoveryHint) this.#recoveryHints.add(rule.recoveryHint);
      const { lossinessNotes, lossinessCode = "ANNOTATION_LOSSY_TRANSFORM" } = metadata ?? {};
      if (lossinessNotes) this.#note(lossinessCode, lossinessNotes);
    } else {
      this.#ruleIds.add("fallback");
      this.#lossinessScore = Math.max(this.#lossinessScore, MISSING_RULE_SCORE);
      this.#note(
        "ANNOTATION_RULE_MISSING",
        `No Markdown transform rule found for ${storedType}; text was preserved.`,
      );
    }
    return output;
  }

  /** The same loss may happen a thousand times in a text. */
  #note(code: string, message: string): void {
    this.#notes.set(`${code} ${message}`, { code, message });
  }

  #finish(text: string): AnnotationRenderResult {
    const ruleIds = [...this.#ruleIds].filter((id) => !TEXT_RULE.test(id));
    const score = this.#lossinessScore;
    const notes = [...this.#notes.values()];
    const recoveryHint = notes.length > 0 ? RECOVERY_HINT : [...this.#recoveryHints].join("; ");
    return {
      output: trimLineEnds(text.replaceAll(CODE_LINE_END, "\n")).trimEnd(),
      ruleId: ruleIds.length > 1 ? "composite" : (ruleIds[0] ?? "passthrough"),
      lossinessLevel: toLossinessLevel(score),
      lossinessScore: score,
      reversibility: toReversibility(score),
      ...(recoveryHint !== "" && { recoveryHint }),
      notes,
    };
  }
}

// A pattern for the end would begin anew at each line end of a long run.
function trimLineEnds(text: string): string {
  let start = 0;
  let end = text.length;
  while (text[start] === "\n") start++;
  while (end > start && text[end - 1] === "\n") end--;
  return text.slice(start, end);
}

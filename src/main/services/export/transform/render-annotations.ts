/*
 * Turns one block and its annotations into text of the target format, and says how much was lost
 * on the way. Lists that can't be read lead straight to the bare text with notes. A callout with
 * its raw Markdown and a block without annotations are passed through; the rest goes to an
 * AnnotationWriter, as a tree if the text is in document form and as nested spans if not. An error
 * during that writing also ends in the bare text.
 */
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import { speakerLineOf } from "../../../../../shared/reading/speaker.ts";
import { BLOCK_MARKER, ESCAPED_BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { normalizeAnnotationRecord, readAnnotationList } from "./annotation-records.ts";
import type { AnnotationNote, AnnotationRenderResult } from "./annotation-render-result.ts";
import { AnnotationWriter } from "./annotation-writer.ts";
import { buildAnnotationTree, isDocumentForm } from "./build-annotation-tree.ts";
import { buildSpanTree } from "./build-span-tree.ts";
import { breakXmlLines, escapeXmlText } from "./escape-xml.ts";
import type { ExportTransformerRegistry } from "./export-transformer-registry.ts";
import { readBlock } from "./read-block.ts";
import { relinkText } from "./relink-text.ts";
import { addEncryptedTexts } from "./rules/encrypted-text.ts";
import type { TransformContext } from "./transform-context.ts";

export interface AnnotatedBlockText {
  /**
   * Read in place of annotationsText when that is empty. It may hold markup, and encrypted texts
   * are looked up in it.
   */
  readonly content: string;
  /**
   * Null, undefined and "" mean the same: content is used.
   */
  readonly annotationsText?: string | null;
  /** Lists of records as JSON. */
  readonly annotationsBlocks?: string | null;
  readonly annotationsMarks?: string | null;
  readonly registry: ExportTransformerRegistry;
  readonly context: TransformContext;
}

/** The text of a block in the target format. Whatever its annotations are like, there is one. */
export function renderAnnotatedText(input: AnnotatedBlockText): AnnotationRenderResult {
  const { context } = input;
  const blocks = readAnnotationList(input.annotationsBlocks);
  const marks = readAnnotationList(input.annotationsMarks);
  // One unreadable list gives up the other as well, and each bad list adds its own note.
  if (!blocks || !marks) {
    return buildTextFallbackResult(input, [
      ...(blocks ? [] : [createParseNote("blocks")]),
      ...(marks ? [] : [createParseNote("marks")]),
    ]);
  }
  const stored = {
    text: withoutSpeakerLine(input.annotationsText || input.content, context),
    marks,
    blocks: addEncryptedTexts(blocks, input.content),
  };
  // This stands behind the check of the lists, so a callout with broken JSON still gets the
  // fallback. It stands before readBlock because the raw content needs no annotations.
  const writtenCallout = findWrittenCallout(context);
  if (writtenCallout !== undefined) return passThrough(writtenCallout);
  const annotated = readBlock(stored, input.content, context);
  // The blocks are counted as readBlock returns them, which may differ from the stored ones; the
  // marks are counted as stored.
  if (annotated.blocks.length + marks.length === 0) return passThrough(finishPlainText(input));
  try {
    return renderAnnotations(annotated, input);
  } catch (error) {
    // A rule that throws and a malformed range such as "[1..x)" both end here, and the text of the
    // error goes into the note.
    const message = `Could not render annotations; rendered clean annotation text. ${messageOf(error)}`;
    return buildTextFallbackResult(input, [{ code: "ANNOTATION_RENDER_FAILED", message }]);
  }
}

export function renderBlockAnnotations(
  content: string,
  annotationsBlocks: string | null,
  annotationsMarks: string | null,
  registry: ExportTransformerRegistry,
  context: TransformContext,
  annotationsText?: string | null,
): AnnotationRenderResult {
  // Without annotationsText the markers are looked for in content.
  return renderAnnotatedText({
    content,
    annotationsText,
    annotationsBlocks,
    annotationsMarks,
    registry,
    context,
  });
}

function renderAnnotations(
  { text, blocks, marks }: AnnotatedText,
  input: AnnotatedBlockText,
): AnnotationRenderResult {
  const writer = new AnnotationWriter(input.registry, input.context, input.content);
  // The tree is built from the text with its markers still in it. Spans get the text without them,
  // so the markers may be removed only after this line.
  if (isDocumentForm(text, blocks, marks)) return writer.writeTree(buildAnnotationTree(text, blocks, marks));
  const cleanText = withoutMarkers(text);
  // Records that can't be normalised come back undefined and are dropped without a note.
  const annotations = [
    ...blocks.map((record) => normalizeAnnotationRecord(record, "block")),
    ...marks.map((record) => normalizeAnnotationRecord(record, "mark")),
  ].filter((annotation) => annotation !== undefined);
  if (annotations.length > 0) return writer.writeSpan(buildSpanTree(cleanText, annotations));
  // The empty span supplies the rule id and the loss, but its output is replaced, so that "1 *"
  // stays "1 *" in Markdown.
  return { ...writer.writeSpan([]), output: finishPlainText(input) };
}

function passThrough(output: string): AnnotationRenderResult {
  return {
    output,
    ruleId: "passthrough",
    notes: [],
    lossinessLevel: "LOSSLESS",
    lossinessScore: 0,
    reversibility: "PERFECT",
  };
}

/** The text of a callout has lost its lists and quotations. Markdown can have it as it was. */
function findWrittenCallout({
  currentBlock,
  targetFormat,
  findTarget,
}: TransformContext): string | undefined {
  const { metadata } = currentBlock;
  const { blockType, rawContent } = metadata;
  const isWritten = targetFormat === "markdown" && blockType === "callout";
  // A callout without a raw text takes the usual way through its annotations.
  if (!isWritten || typeof rawContent !== "string") return undefined;
  // The raw text still has the links of its source, so they are pointed at their targets in the
  // export first.
  return relinkText({ content: rawContent, metadata }, findTarget).trimEnd();
}

/** Documents say above each turn of a recording who speaks, and when. */
function withoutSpeakerLine(text: string, { currentBlock, targetFormat }: TransformContext): string {
  // The marker is set aside because the speaker line is sought at the start of what was said. It
  // is put back afterwards, or the markers would no longer match the block records.
  const marker = text.startsWith(BLOCK_MARKER) ? BLOCK_MARKER : "";
  const said = text.slice(marker.length);
  const line = speakerLineOf(said, currentBlock.metadata);
  // CSV keeps the line. Where none is found, the text stays untouched, its leading spaces
  // included.
  return line === "" || targetFormat === "csv" ? text : marker + said.slice(line.length).trimStart();
}

function createParseNote(kind: "blocks" | "marks"): AnnotationNote {
  return {
    code: `ANNOTATION_${kind.toUpperCase()}_PARSE_FAILED`,
    message: `Could not parse annotations_${kind}; rendered clean annotation text.`,
  };
}

function buildTextFallbackResult(
  input: AnnotatedBlockText,
  notes: readonly AnnotationNote[],
): AnnotationRenderResult {
  return {
    output: finishPlainText(input),
    ruleId: "annotation-text-fallback",
    lossinessLevel: "MINIMAL",
    lossinessScore: 0.1,
    reversibility: "HIGH",
    recoveryHint: "Re-import from original source",
    notes,
  };
}

/** Text as its source wrote it: Markdown stays Markdown, and the content of a note that was ENML needs no escapes. */
function finishPlainText({ content, annotationsText, context }: AnnotatedBlockText): string {
  const clean = withoutMarkers(annotationsText || content).trimEnd();
  // ENEX text goes unescaped in one case: on a round trip where annotationsText is empty, so that
  // content is what gets written.
  const isMarkup = context.targetFormat !== "enex" || (context.isRoundTrip() && !annotationsText);
  return isMarkup ? clean : breakXmlLines(escapeXmlText(clean));
}

function withoutMarkers(text: string): string {
  return text.replaceAll(BLOCK_MARKER, "").replaceAll(ESCAPED_BLOCK_MARKER, "");
}

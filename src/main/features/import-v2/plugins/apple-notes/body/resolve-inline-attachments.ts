import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { InlineAttachmentRow } from "../source/notes-rows.ts";
import { type CharacterRun, type NoteParagraph, replaceRuns } from "./note-paragraph.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.apple-notes");

const KIND_START = "com.apple.notes.inlinetextattachment.";

/** Tells the placeholders in a text which tag, note or person they stand for. */
export function resolveInlineAttachments(
  paragraphs: readonly NoteParagraph[],
  inlineAttachmentsByIdentifier: ReadonlyMap<string, InlineAttachmentRow>,
): readonly NoteParagraph[] {
  if (inlineAttachmentsByIdentifier.size === 0) return paragraphs;
  return paragraphs.map((paragraph) =>
    replaceRuns(paragraph, (run) => {
      const row =
        run.isAttachmentPlaceholder && inlineAttachmentsByIdentifier.get(run.attachmentIdentifier ?? "");
      return [row ? { ...run, ...effectOf(row) } : run];
    }),
  );
}

function effectOf({
  ZIDENTIFIER: identifier,
  ZTYPEUTI1: uti,
  ZTOKENCONTENTIDENTIFIER: token,
  ZALTTEXT: shown,
}: InlineAttachmentRow): Partial<CharacterRun> {
  switch (uti) {
    case `${KIND_START}hashtag`:
      return { hashtag: shown || token || undefined };
    case `${KIND_START}link`:
      return { noteLink: token ?? undefined, noteTitle: shown || undefined };
    case `${KIND_START}mention`:
      return { mention: shown || token || "" };
    case `${KIND_START}calculateresult`:
      return {};
    default:
      if (uti) logger.debug("Unrecognized inline attachment UTI", { uti, identifier });
      return {};
  }
}

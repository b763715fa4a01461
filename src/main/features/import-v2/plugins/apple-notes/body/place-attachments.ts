import type { AttachmentRow } from "../source/notes-rows.ts";
import { tryDecompress } from "../tables/decode-mergeable-table.ts";
import { parseMergableDataProto } from "../tables/object-graph.ts";
import { type CharacterRun, type NoteParagraph, replaceRuns } from "./note-paragraph.ts";

const WEB_PAGE = "public.url";

/**
 * Shows what only Notes could draw as something that any reader knows: the card of a web page becomes a link, a gallery
 * or a scanned document the pictures in it.
 */
export function placeAttachments(
  paragraphs: readonly NoteParagraph[],
  attachments: readonly AttachmentRow[],
): readonly NoteParagraph[] {
  if (attachments.length === 0) return paragraphs;
  const byIdentifier = new Map(attachments.map((attachment) => [attachment.ZIDENTIFIER, attachment]));
  const parts = Map.groupBy(attachments, ({ ZPARENTATTACHMENT }) => ZPARENTATTACHMENT);
  const replace = (run: CharacterRun): readonly CharacterRun[] => {
    const attachment = run.isAttachmentPlaceholder && byIdentifier.get(run.attachmentIdentifier ?? "");
    if (!attachment) return [run];
    const { ZTYPEUTI, ZURLSTRING, ZTITLE } = attachment;
    if (ZTYPEUTI === WEB_PAGE && ZURLSTRING) return [toLink(run, ZTITLE || ZURLSTRING, ZURLSTRING)];
    const inside = parts.get(attachment.Z_PK);
    if (!inside) return [toPlace(run, attachment)];
    return sortAsShown(inside, attachment).map((part) => toPlace(run, part));
  };
  return paragraphs.map((paragraph) => replaceRuns(paragraph, replace));
}

const toPlace = (run: CharacterRun, attachment: AttachmentRow): CharacterRun => ({
  ...run,
  attachmentIdentifier: attachment.ZIDENTIFIER ?? undefined,
  attachmentTypeUti: attachment.ZTYPEUTI ?? undefined,
  attachmentName: attachment.ZUSERTITLE || attachment.ZTITLE || attachment.ZFILENAME || undefined,
});

const toLink = (run: CharacterRun, text: string, link: string): CharacterRun => ({
  ...run,
  text,
  link,
  isAttachmentPlaceholder: false,
  attachmentIdentifier: undefined,
  attachmentTypeUti: undefined,
});

/** The gallery names its pictures in their order. */
function sortAsShown(parts: readonly AttachmentRow[], gallery: AttachmentRow): readonly AttachmentRow[] {
  const { ZMERGEABLEDATA1, ZMERGEABLEDATA, ZIDENTIFIER: id } = gallery;
  const data = ZMERGEABLEDATA1 ?? ZMERGEABLEDATA;
  const graph = data ? parseMergableDataProto(tryDecompress(data, { id })) : undefined;
  const names = (graph?.entry ?? []).flatMap(({ customMap }) =>
    (customMap?.mapEntry ?? []).map(({ value }) => value?.stringValue),
  );
  const placeOf = ({ ZIDENTIFIER }: AttachmentRow) => {
    const place = names.indexOf(ZIDENTIFIER ?? "");
    return place < 0 ? names.length : place;
  };
  return parts.toSorted((one, other) => placeOf(one) - placeOf(other));
}

/*
 * Finds the attachments that a model can't have and gives a reason for each, ready to be shown.
 * The model's limits are settled once; then entries and files are held against them in their
 * order, while collections follow a rule of their own. The first reason found is the one told, and
 * whatever is not in the map can go along.
 */
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { type ModelFileCapabilities, OLLAMA_CLOUD } from "../../../../../shared/models/model-info.ts";
import { LITTLE_TEXT, TEXT_ONLY, WITH_PICTURES } from "../../../../../shared/models/model-table.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import { isOutsideModel, providerOf } from "../../models/model-id.ts";
import { type Attachment, isPicture } from "./attachment.ts";

type Model = Pick<CatalogModel, "providerModelId" | "displayName" | "capabilities"> &
  Partial<Pick<CatalogModel, "runtime" | "executionTargetId">>;

/** Why the model can't have an attachment: by its id. What is hidden from every model is told by `whyHidden`. */
export function findUntaken(
  attachments: readonly Attachment[],
  model: Model,
  whyHidden: (attachment: Attachment) => string | undefined = () => undefined,
): ReadonlyMap<string, string> {
  const capabilities = capabilitiesOf(model);
  const untaken = new Map<string, string>();
  for (const { kind, id } of attachments) {
    if (kind === "collection" && isOutside(model))
      untaken.set(id, `${model.displayName} can’t read whole collections`);
  }
  // Collections take no place in the count: with one ahead of ten files, the files still have the
  // indexes 0 to 9.
  const counted = attachments.filter(({ kind }) => kind !== "collection");
  for (const [index, attachment] of counted.entries()) {
    // What is hidden still takes up its place, since the index was given before. Its own reason
    // goes before any of the model's.
    const reason = whyHidden(attachment) ?? explain(attachment, index, model.displayName, capabilities);
    if (reason) untaken.set(attachment.id, reason);
  }
  return untaken;
}

function explain(
  attachment: Attachment,
  index: number,
  model: string,
  { maxFilesPerTurn, maxFileSize, imageInput, documentInput, supportedMimeTypes }: ModelFileCapabilities,
): string | undefined {
  // The order decides who is left out: with a limit of 10, indexes 0 to 9 pass. Once an earlier
  // one is removed, the next moves up.
  if (index >= maxFilesPerTurn) return `${model} takes ${maxFilesPerTurn} at once`;
  // Entries go as text, so size and file type don't matter for them.
  if (attachment.kind !== "file") return documentInput ? undefined : `${model} takes no text`;
  const { size, type } = attachment;
  // Has to come before the check of types, which would refuse the picture too, but with a vaguer
  // reason.
  if (isPicture(attachment) && !imageInput) return `${model} can’t see pictures`;
  if (!supportedMimeTypes.includes(type)) return `${model} can’t read this kind of file`;
  return size > maxFileSize ? `${model} takes files up to ${formatBytes(maxFileSize)}` : undefined;
}

const isOutside = ({ runtime }: Model): boolean => runtime !== undefined && isOutsideModel({ runtime });

/** Of models that only their list knows, it tells what they can take. */
function capabilitiesOf(model: Model): ModelFileCapabilities {
  // Whatever their models can do, assistants outside get files in the same way.
  if (isOutside(model)) return WITH_PICTURES;
  const { providerModelId, capabilities, runtime, executionTargetId = "" } = model;
  const isOfServer = providerOf({ executionTargetId }) === OLLAMA_CLOUD;
  // Asked before the table, so that these limits hold even for a model whose id is listed there.
  if (runtime === "internal-local" || isOfServer) return LITTLE_TEXT;
  const known = getStaticModelInfo(providerModelId);
  if (known) return known.fileCapabilities;
  // A model that tells nothing is taken to read text but not to see pictures. The other limits are
  // those of `TEXT_ONLY`.
  const { imageInput = false, documentInput = true } = capabilities ?? {};
  const pictures = imageInput ? ["image/jpeg", "image/png", "image/gif", "image/webp"] : [];
  const supportedMimeTypes = [...pictures, ...TEXT_ONLY.supportedMimeTypes];
  return { ...TEXT_ONLY, imageInput, documentInput, supportedMimeTypes };
}

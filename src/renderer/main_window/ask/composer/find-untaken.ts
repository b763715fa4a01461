import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import type { ModelFileCapabilities } from "../../../../../shared/models/model-info.ts";
import { TEXT_ONLY } from "../../../../../shared/models/model-table.ts";
import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import { formatBytes } from "../../formats/numbers.ts";
import { type Attachment, isPicture } from "./attachment.ts";

type Model = Pick<CatalogModel, "providerModelId" | "displayName" | "capabilities">;

/** Why the model can't have an attachment: by its id. */
export function findUntaken(attachments: readonly Attachment[], model: Model): ReadonlyMap<string, string> {
  const capabilities = capabilitiesOf(model);
  const untaken = new Map<string, string>();
  const counted = attachments.filter(({ kind }) => kind !== "collection");
  for (const [index, attachment] of counted.entries()) {
    const reason = explain(attachment, index, model.displayName, capabilities);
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
  if (index >= maxFilesPerTurn) return `${model} takes ${maxFilesPerTurn} at once`;
  if (attachment.kind !== "file") return documentInput ? undefined : `${model} takes no texts`;
  const { size, type } = attachment;
  if (isPicture(attachment) && !imageInput) return `${model} can’t see pictures`;
  if (!supportedMimeTypes.includes(type)) return `${model} can’t read this kind of file`;
  return size > maxFileSize ? `${model} takes files up to ${formatBytes(maxFileSize)}` : undefined;
}

/** Of models that only their list knows, it tells what they can take. */
function capabilitiesOf({ providerModelId, capabilities }: Model): ModelFileCapabilities {
  const known = getStaticModelInfo(providerModelId);
  if (known) return known.fileCapabilities;
  const { imageInput = false, documentInput = true } = capabilities ?? {};
  const pictures = imageInput ? ["image/jpeg", "image/png", "image/gif", "image/webp"] : [];
  const supportedMimeTypes = [...pictures, ...TEXT_ONLY.supportedMimeTypes];
  return { ...TEXT_ONLY, imageInput, documentInput, supportedMimeTypes };
}

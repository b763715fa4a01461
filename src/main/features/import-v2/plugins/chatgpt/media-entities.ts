/*
 * Turns the pictures, recordings and files that a ChatGPT message points to into embedded
 * entities, with one extractor for each of the three. Pictures and files start from the content
 * parts: findAssets parses the pointer of each wanted part, pairs it with the attachment of the
 * same id and gathers the properties that both kinds share. Pictures drawn by code come from the
 * message metadata instead, and files that are merely listed come from its attachments. Component
 * ids count from zero within each extractor under a prefix of its own, so the three lists can be
 * joined without a clash.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import { buildAttachmentIndex, type MessageAttachment, parseAssetPointer } from "./asset-pointer.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { getMimeTypeFromExtension } from "./get-mime-type-from-extension.ts";
import {
  type AssetPart,
  hasDalleMetadata,
  isAssetPart,
  isFilePart,
  isImageAssetPart,
  type MessagePart,
  plotsOf,
  recordingsOf,
} from "./message-parts.ts";

interface FoundAsset {
  readonly part: AssetPart;
  /**
   * Index in the unfiltered parts, text included: for a text followed by an image it is 1, though
   * that image is image-0.
   */
  readonly position: number;
  readonly attachment: MessageAttachment | undefined;
  /**
   * Already named as in the output, so the extractors spread it into entity_properties as it is.
   */
  readonly properties: Readonly<Record<string, unknown>>;
}

/** Has no place in the content. */
type ListedAsset = Pick<FoundAsset, "attachment" | "properties"> & {
  readonly part?: undefined;
  readonly position?: undefined;
};

export function extractChatGptImageEntities(message: ChatGptMessage): EmbeddedEntity[] {
  const images = findAssets(message, isImageAssetPart).map(
    ({ part, position, attachment, properties }, index) => {
      // Undefined for an uploaded picture, which then gets neither a variant nor a dalle property.
      // With a dalle record the variant depends on edit_op alone: null or empty means a fresh
      // generation.
      const dalle = hasDalleMetadata(part) ? describeGeneration(part, message) : undefined;
      return {
        component_id: `image-${index}`,
        entity_type: EntityType.Image,
        entity_subtype: "chatgpt-attachment",
        entity_variant: dalle && (dalle.edit_op ? "dalle-edited" : "dalle-generation"),
        entity_properties: {
          ...properties,
          mime_type: attachment?.mimeType ?? null,
          dimensions: dimensionsOf(part) ?? dimensionsOf(attachment) ?? null,
          ...(dalle && { dalle }),
        },
        relationship: "inline_media",
        placement: "inline",
        role: "media",
        position_in_content: position,
        source: "metadata",
      } as const;
    },
  );
  // Plots continue the numbering of the images: after image-0 and image-1 the first plot is
  // image-2.
  return [...images, ...findPlots(message, images.length)];
}

/** What code has drawn stands nowhere in the content. */
function findPlots({ metadata }: ChatGptMessage, firstNumber: number): EmbeddedEntity[] {
  return plotsOf(metadata).map((plot, index) => ({
    component_id: `image-${firstNumber + index}`,
    entity_type: EntityType.Image,
    entity_subtype: "chatgpt-attachment",
    entity_variant: "code-output",
    entity_properties: { ...describePointer(plot.image_url), dimensions: dimensionsOf(plot) ?? null },
    relationship: "inline_media",
    placement: "appended",
    role: "media",
    source: "metadata",
  }));
}

/** What was said aloud, and what the camera saw meanwhile. */
export function extractChatGptRecordingEntities({ content }: ChatGptMessage): EmbeddedEntity[] {
  // A video comes without size and format, so both its size_bytes and its mime_type end up null.
  return recordingsOf(content.parts).map(({ pointer, type, sizeBytes, format }, index) => ({
    component_id: `recording-${index}`,
    entity_type: type,
    entity_subtype: "chatgpt-attachment",
    entity_properties: {
      ...describePointer(pointer),
      size_bytes: sizeBytes ?? null,
      mime_type: format ? getMimeTypeFromExtension(format) : null,
    },
    relationship: "attachment",
    placement: "appended",
    role: "attachment",
    source: "metadata",
  }));
}

function describePointer(asset_pointer: string) {
  const { assetId, scheme } = parseAssetPointer(asset_pointer);
  return { asset_id: assetId, asset_pointer, asset_scheme: scheme };
}

export function extractChatGptFileEntities(message: ChatGptMessage): EmbeddedEntity[] {
  // The numbering runs over both lists, file parts first: one file part and two listed attachments
  // give file-0 to file-2, and only the first has a position.
  const files = [...findAssets(message, isFilePart), ...findListedAssets(message)];
  return files.map(({ part, position, attachment, properties }, index) => {
    const mimeType = part?.mime_type ?? attachment?.mimeType ?? null;
    // The name decides too, because the type may be too general: "Report.PDF" sent as
    // application/octet-stream becomes a Pdf entity, while mime_type keeps what was stated.
    const isPdf =
      mimeType === "application/pdf" ||
      mimeType === "application/x-pdf" ||
      attachment?.name?.toLowerCase().endsWith(".pdf");
    return {
      component_id: `file-${index}`,
      entity_type: isPdf ? EntityType.Pdf : EntityType.File,
      entity_subtype: "chatgpt-attachment",
      entity_properties: { ...properties, mime_type: mimeType },
      relationship: "attachment",
      placement: "appended",
      role: "attachment",
      position_in_content: position,
      source: "metadata",
    };
  });
}

/**
 * The guard picks the kind of part, and the result keeps the order of the content. An asset
 * without a matching attachment still counts, with a null filename and whatever size the part
 * itself gives.
 */
function findAssets(
  message: ChatGptMessage,
  isWanted: (part: MessagePart) => part is AssetPart,
): FoundAsset[] {
  const attachments = buildAttachmentIndex(message);
  return (message.content.parts ?? []).flatMap((part, position) => {
    if (!isWanted(part)) return [];
    const { assetId, scheme } = parseAssetPointer(part.asset_pointer);
    // Without an id there is no attachment to look up and nothing to identify the entity by, so
    // the part is dropped.
    if (!assetId) return [];
    const attachment = attachments.get(assetId);
    const properties = {
      asset_id: assetId,
      asset_pointer: part.asset_pointer,
      asset_scheme: scheme,
      filename: attachment?.name ?? null,
      size_bytes: part.size_bytes ?? attachment?.size ?? null,
    };
    return { part, position, attachment, properties };
  });
}

/** The documents that people upload are mostly only listed: no part of the content points to them. */
function findListedAssets(message: ChatGptMessage): ListedAsset[] {
  // Takes asset parts of every type, not just files. Otherwise an uploaded image that is also
  // listed as an attachment would appear a second time, as a file.
  const shown = new Set(findAssets(message, isAssetPart).map(({ attachment }) => attachment?.id));
  return (message.metadata.attachments ?? []).flatMap((attachment) => {
    const { id, name, size } = attachment;
    if (!id || shown.has(id)) return [];
    return [{ attachment, properties: { asset_id: id, filename: name ?? null, size_bytes: size ?? null } }];
  });
}

function dimensionsOf(
  sized: { readonly width?: number | null; readonly height?: number | null } | undefined,
): { width: number; height: number } | undefined {
  const { width, height } = sized ?? {};
  // A width or height of zero counts as unknown, so that callers can fall back with ??: a part of
  // 0 by 512 yields undefined, and the image takes the dimensions of its attachment.
  return width && height ? { width, height } : undefined;
}

/**
 * Joins three sources: the dalle record and the generation record of the part, and the message
 * around it for title, tool and request id. Some absent values become null, while gen_id, prompt,
 * seed and transparent_background stay undefined.
 */
function describeGeneration({ metadata }: AssetPart, { author, metadata: about }: ChatGptMessage) {
  const { gen_id, prompt, seed, parent_gen_id, edit_op } = isRecord(metadata?.dalle) ? metadata.dalle : {};
  const { gen_size, transparent_background } = metadata?.generation ?? {};
  return {
    gen_id,
    prompt,
    seed,
    parent_gen_id: parent_gen_id ?? null,
    edit_op: edit_op ?? null,
    title: about.image_gen_title ?? null,
    gen_size: gen_size ?? null,
    transparent_background,
    tool_name: author.name ?? null,
    request_id: about.request_id ?? null,
  };
}

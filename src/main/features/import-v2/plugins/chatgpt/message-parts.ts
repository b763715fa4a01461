/*
 * Answers questions about the parts and metadata of a message, so that the extractors and the
 * display rules judge them alike. Type guards sort the mixed list of texts, objects and nulls, and
 * the list functions build on these guards. Absent lists count as empty, so callers needn't check
 * first.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import { parseAssetPointer } from "./asset-pointer.ts";
import type { ChatGptMessage, ContentPart, MessageMetadata } from "./export-records.ts";

export type MessageParts = ChatGptMessage["content"]["parts"];
export type MessagePart = NonNullable<MessageParts>[number];
export type AssetPart = ContentPart & { readonly asset_pointer: string };

/**
 * Objects count as content whatever they hold, and so does a text of blanks: [""] is empty, [" "]
 * is not.
 */
export function isEmptyParts(parts: MessageParts): boolean {
  return !parts?.some((part) => part !== "" && part !== null && part !== undefined);
}

export function joinTextParts(parts: MessageParts): string {
  // Joined without a separator, so pieces of a split word close up: "Hel" and "lo " give "Hello".
  return textPartsOf(parts).join("").trim();
}

export function textPartsOf(parts: MessageParts): string[] {
  return (parts ?? []).filter((part) => typeof part === "string");
}

export function objectPartsOf(parts: MessageParts): ContentPart[] {
  return (parts ?? []).filter(isObjectPart);
}

export function isObjectPart(part: MessagePart): part is ContentPart {
  // The null check is needed because typeof null is "object" too.
  return typeof part === "object" && part !== null;
}

export function isImageAssetPart(part: MessagePart): part is AssetPart {
  return isAssetPart(part) && part.content_type === "image_asset_pointer";
}

export function isFilePart(part: MessagePart): part is AssetPart {
  return isAssetPart(part) && part.content_type === "file";
}

export function isAssetPart(part: MessagePart): part is AssetPart {
  // An empty pointer passes here; whether it leads to an asset is settled when it is parsed.
  return isObjectPart(part) && typeof part.asset_pointer === "string";
}

/** The pictures that code has drawn. */
export function plotsOf({ aggregate_result }: MessageMetadata) {
  return (aggregate_result?.messages ?? []).flatMap((output) => {
    const { image_url } = output;
    // Pictures whose pointer has no asset id are dropped. Writing image_url back narrows its type
    // to a string for the callers.
    return image_url && parseAssetPointer(image_url).assetId ? [{ ...output, image_url }] : [];
  });
}

export interface Recording {
  readonly type: "Audio" | "Video";
  readonly pointer: string;
  readonly sizeBytes?: number | null | undefined;
  readonly format?: string | null | undefined;
}

export function recordingsOf(parts: MessageParts): Recording[] {
  return objectPartsOf(parts).flatMap((part) => {
    // The sound is either the part itself or nested in a part that may also point to a video. One
    // such part can therefore give two recordings, the audio before the video.
    const sound = part.content_type === "audio_asset_pointer" ? part : part.audio_asset_pointer;
    const recordings = [
      { type: "Audio", pointer: sound?.asset_pointer, sizeBytes: sound?.size_bytes, format: sound?.format },
      { type: "Video", pointer: part.video_container_asset_pointer },
    ] as const;
    return recordings.flatMap(({ pointer, ...recording }) =>
      pointer && parseAssetPointer(pointer).assetId ? [{ ...recording, pointer }] : [],
    );
  });
}

/** Whatever its "dalle" entry holds. */
export function hasDalleImagePart(parts: MessageParts): boolean {
  // Looser than hasDalleMetadata: the key alone is enough, so an image with dalle set to null
  // counts here but not there.
  return objectPartsOf(parts).some(
    ({ content_type, metadata }) =>
      content_type === "image_asset_pointer" && !!metadata && Object.hasOwn(metadata, "dalle"),
  );
}

/** Whether the part tells how its image was generated. */
export function hasDalleMetadata(part: MessagePart): boolean {
  return isObjectPart(part) && isRecord(part.metadata?.dalle);
}

/**
 * Differs from hasSearchResults in its second source: content references count here, search result
 * groups there. Empty lists count as none in both.
 */
export function hasCitations(metadata: MessageMetadata | undefined): boolean {
  return !!metadata?.citations?.length || !!metadata?.content_references?.length;
}

export function hasSearchResults(metadata: MessageMetadata | undefined): boolean {
  return !!metadata?.citations?.length || !!metadata?.search_result_groups?.length;
}

export function hasCodeFence(text: string): boolean {
  return text.includes("```");
}

/**
 * Matches by prefix, so "web" and "web.run" both count; an absent name doesn't.
 */
export function isWebToolName(name: string | null | undefined): boolean {
  return !!name?.startsWith("web");
}

export function isDalleToolName(name: string | null | undefined): boolean {
  return !!name?.startsWith("dalle");
}

/**
 * Compares whole names, unlike the web and dalle checks: "python3" wouldn't match.
 */
export function isCodeToolName(name: string | null | undefined): boolean {
  return name === "python" || name === "code_interpreter";
}

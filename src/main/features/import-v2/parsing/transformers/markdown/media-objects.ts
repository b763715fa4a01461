/*
 * Maps image, video, audio and file nodes to one annotation type, MEDIA, told apart by mediaType.
 * The classes differ in which fields they read from the node, and share two helpers that gather
 * the size and the details of the stored resource. Members that stay undefined mean that the node
 * didn't tell them.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { objectAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface MediaNode extends SyntaxNode {
  readonly url?: string;
  readonly src?: string;
  readonly alt?: string | null;
  readonly title?: string | null;
  readonly width?: number;
  readonly height?: number;
  readonly duration?: number;
  readonly data?: {
    readonly width?: number;
    readonly height?: number;
    readonly resource_uri?: string;
    readonly filename?: string;
    readonly mime_type?: string;
    readonly sha256?: string;
    /** Whether the text or only the metadata of the block knows of it. */
    readonly source?: string;
    readonly attachmentIdentifier?: string;
  };
}

export class Image_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "image",
  // Only url gives the address, so an image with src "s" and no url gets an empty src.
  attributes: (node: MediaNode) => ({
    src: node.url || "",
    mediaType: "image",
    alt: node.alt,
    title: node.title,
    ...sizeOf(node),
    ...resourceOf(node),
  }),
}) {}

export class Video_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "video",
  // An empty url also falls through to src; without both, src is an empty string, not undefined.
  attributes: (node: MediaNode) => ({
    src: node.url || node.src || "",
    mediaType: "video",
    title: node.title,
    ...sizeOf(node),
    duration: node.duration,
    ...resourceOf(node),
  }),
}) {}

export class Audio_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "audio",
  // Size is left out on purpose of the shape: a width on an audio node is ignored.
  attributes: (node: MediaNode) => ({
    src: node.url || node.src || "",
    mediaType: "audio",
    title: node.title,
    duration: node.duration,
    ...resourceOf(node),
  }),
}) {}

export class File_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "file",
  attributes: (node: MediaNode) => ({
    src: node.url || "",
    mediaType: "document",
    title: node.title,
    ...resourceOf(node),
  }),
}) {}

/**
 * The node's own size wins over data, side by side. Since ?? is used, a width of 0 is kept; with
 * no width on the node, data.width 4 gives 4.
 */
function sizeOf({ width, height, data }: MediaNode) {
  return { width: width ?? data?.width, height: height ?? data?.height };
}

/**
 * Picks named members, so others in data, such as size_bytes, don't leak into the attributes. An
 * empty attachmentIdentifier becomes undefined.
 */
function resourceOf({ data = {} }: MediaNode) {
  const { resource_uri, filename, mime_type, sha256, source, attachmentIdentifier } = data;
  return {
    resource_uri,
    filename,
    mime_type,
    sha256,
    source,
    attachmentIdentifier: attachmentIdentifier || undefined,
  };
}

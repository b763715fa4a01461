/*
 * Lists the photo and the file of a message as embedded entities. The media type of the message
 * decides what kind of entity the file becomes, and the path supplies its name, extension and MIME
 * type. Sizes, hashes, durations and dimensions stay null here.
 */
import { mimeTypeOfExtension } from "../../../shared/known-file-types.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import { generateComponentId } from "../../../shared/vocabulary/generate-component-id.ts";
import { createMediaLocation } from "../../../shared/vocabulary/media-location.ts";
import type { EmbeddedEntity } from "../../ai-conversations/embedded-entity.ts";
import type { TelegramMessage } from "../export-records.ts";

type MediaType = "Image" | "Video" | "Audio" | "File";

const { photo, video, voice, audio, attachment } = DatasourceSubtypes.Telegram;

/** What Telegram calls the kinds of media. Files of any other kind, or of none, were sent as documents. */
const MEDIA_TYPES: Readonly<Record<string, readonly [type: MediaType, subtype: string]>> = {
  sticker: [EntityType.Image, photo],
  animation: [EntityType.Video, video],
  video_file: [EntityType.Video, video],
  video_message: [EntityType.Video, video],
  voice_message: [EntityType.Audio, voice],
  audio_file: [EntityType.Audio, audio],
};

/** The photo and the file of a message. */
export function listMediaComponents(message: TelegramMessage): EmbeddedEntity[] {
  const components: EmbeddedEntity[] = [];
  // The length is read before the push, so it is the position of the new component: with both
  // present, the photo gets 0 and the file 1, while a file alone gets 0. The position goes into
  // the component's id, so the photo has to stay first.
  const add = (path: string, type: MediaType, subtype: string) =>
    components.push(createMediaComponentEntity(path, type, subtype, components.length));
  if (message.photo) add(message.photo, EntityType.Image, photo);
  if (message.file) {
    const kind = message.media_type ?? "";
    // The own-property check keeps a media type such as "constructor" from finding something
    // inherited from Object.prototype.
    const known = Object.hasOwn(MEDIA_TYPES, kind) ? MEDIA_TYPES[kind] : undefined;
    add(message.file, ...(known ?? ([EntityType.File, attachment] as const)));
  }
  return components;
}

function createMediaComponentEntity(
  path: string,
  type: MediaType,
  subtype: string,
  position: number,
): EmbeddedEntity {
  // Only files without a known media type have this subtype. It sets both the relationship and the
  // role, which must agree.
  const isAttachment = subtype === attachment;
  return {
    component_id: generateComponentId(position, type),
    entity_type: type,
    entity_subtype: subtype,
    entity_properties: describeFile(isPlaceholderFilePath(path) ? undefined : path, type),
    relationship: isAttachment ? "attachment" : "media_attachment",
    placement: "appended",
    role: isAttachment ? "attachment" : "media",
    source: "metadata",
  };
}

/** "(File not included. Change data exporting settings to download.)" and the like. */
const isPlaceholderFilePath = (path: string): boolean => /^\(.*\)$/.test(path);

/**
 * An undefined path means that the export left the file out. The entity is still made, with null
 * for location, filename and MIME type, so the message keeps a trace of its media.
 */
function describeFile(path: string | undefined, type: MediaType) {
  const extension = path && extractExtension(path);
  // The filename is what follows the last slash or backslash: "photos/a.jpg" gives "a.jpg". A path
  // that ends in a slash would leave nothing and is kept whole.
  const common = {
    location: path ? createMediaLocation(path, "local", "file", "datastore-relative") : null,
    filename: path?.replace(/^.*[/\\]/s, "") || path || null,
    size_bytes: null,
    mime_type: (extension && mimeTypeOfExtension(extension)) ?? null,
    hash: null,
  };
  // Only the format is renamed. The MIME lookup above and the extension of a plain file use "jpg"
  // as it is.
  const format = extension === "jpg" ? "jpeg" : extension;
  switch (type) {
    case EntityType.Image:
      return { ...common, dimensions: null, format };
    case EntityType.Video:
      return { ...common, duration_seconds: null, dimensions: null, format, has_audio: true };
    case EntityType.Audio:
      return { ...common, duration_seconds: null, format };
    case EntityType.File:
      return { ...common, extension };
  }
}

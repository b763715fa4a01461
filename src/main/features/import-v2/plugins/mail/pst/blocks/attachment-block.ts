import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import type { PstAttachmentFile, PstKind } from "../pst-records.ts";
import { extractAttachmentEntity } from "./attachment-entity.ts";
import { PLATFORM } from "./pst-entities.ts";

interface AttachmentPlace {
  readonly parentUid: string;
  readonly parentCategory: PstKind;
  /** Among the attachments of the item. */
  readonly position: number;
  readonly sequence: number;
}

export const isAttachment = (uid: string): boolean => /:attachment:\d+:[^:]*$/.test(uid);

export function buildAttachmentBlock(
  attachment: PstAttachmentFile,
  place: AttachmentPlace,
): PluginBlockOutput {
  const { originalName, sizeBytes, mimeType, sha256, creationTime, modificationTime } = attachment;
  const { parentUid, parentCategory, position, sequence } = place;
  return {
    source_uid: `${parentUid}:attachment:${position}:${sha256.slice(0, 12)}`,
    content: originalName,
    container: parentUid,
    sequence,
    ctime: creationTime ?? modificationTime ?? new Date(0),
    mtime: modificationTime ?? creationTime ?? new Date(0),
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: {
      ...extractAttachmentEntity(attachment),
      original: { originalName, sizeBytes, mimeType: mimeType ?? null, sha256 },
      processed_data: { blockType: "attachment", datasource: PLATFORM, parentCategory },
    },
  };
}

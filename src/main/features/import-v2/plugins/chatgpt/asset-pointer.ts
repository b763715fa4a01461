import type { ChatGptMessage, MessageMetadata } from "./export-records.ts";

export type AssetScheme = "sediment" | "file-service";

export interface AssetPointerRef {
  readonly assetId: string | null;
  readonly scheme: AssetScheme;
}

export type MessageAttachment = NonNullable<MessageMetadata["attachments"]>[number];

export function parseAssetPointer(pointer: string): AssetPointerRef {
  const [, scheme, assetId] = /^(sediment|file-service):\/\/(.*)$/s.exec(pointer) ?? [];
  return scheme
    ? { assetId: assetId!, scheme: scheme as AssetScheme }
    : { assetId: null, scheme: "sediment" };
}

/** The forms in which pointers and file names hold the id of an attachment. */
export function assetIdsOf(attachmentId: string): readonly string[] {
  return [attachmentId, `file_${attachmentId}`, `file-${attachmentId}`];
}

/** The attachments of a message under each form in which pointers name them. */
export function buildAttachmentIndex({ metadata }: ChatGptMessage): ReadonlyMap<string, MessageAttachment> {
  return new Map(
    (metadata.attachments ?? []).flatMap((attachment) => {
      const { id } = attachment;
      return id ? assetIdsOf(id).map((key) => [key, attachment] as const) : [];
    }),
  );
}

/** The id by which pointers name the file; empty when its name holds none. */
export function extractPointerFromFilename(name: string): string {
  return /^(?:file-[A-Za-z0-9]+|file_[0-9A-Fa-f]+)(?![A-Za-z0-9_])/.exec(name)?.[0] ?? "";
}

export function normalizeAssetPointer(pointer: string): string {
  const id = parseAssetPointer(pointer).assetId ?? pointer;
  return extractPointerFromFilename(id) || id;
}

import { isRecord } from "../../../../../../shared/values.ts";

type Input = Readonly<Record<string, unknown>>;

/** A chat's wish without the contents of the files that came with it. Nobody reads them once the chat has ended. */
export function withoutUploads(input: Input): Input {
  const { attachmentRefs } = input;
  return Array.isArray(attachmentRefs)
    ? { ...input, attachmentRefs: attachmentRefs.map(emptyUpload) }
    : input;
}

function emptyUpload(attachment: unknown): unknown {
  if (!isRecord(attachment)) return attachment;
  const { pendingUpload, source } = attachment;
  return {
    ...attachment,
    ...(isRecord(pendingUpload) && { pendingUpload: { ...pendingUpload, data: "" } }),
    ...(isRecord(source) &&
      isRecord(source.upload) && { source: { ...source, upload: { ...source.upload, data: "" } } }),
  };
}

export type AttachmentAvailability =
  | "available"
  | "hidden"
  | "transfer_failed"
  | "not_downloaded"
  /** There is no file where it should be: the system moves old ones to its cloud. */
  | "icloud_offloaded";

interface AttachmentIdentity {
  readonly originalName: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly attachmentRowId: number;
  readonly attachmentGuid: string;
  /** Empty when it belongs to no message. */
  readonly messageGuid: string;
  readonly isSticker: boolean;
}

/** What is known of an attachment, whether its file is there or not. */
export interface IMessageAttachmentMetadata extends AttachmentIdentity {
  readonly utiType: string;
  readonly availability: AttachmentAvailability;
  readonly transferState: number | null;
  readonly transferName?: string;
  readonly sha256?: string;
  readonly sourcePath?: string;
}

/** The file of an attachment, as the vault has it or gets it. */
export type StoredAttachment = Pick<
  IMessageResourceEntry,
  "originalName" | "mimeType" | "sizeBytes" | "sha256"
>;

/** With how its transfer ended. What became of that since then is no news for a message that has its file. */
export interface RecalledAttachment
  extends StoredAttachment,
    Pick<IMessageAttachmentMetadata, "transferState"> {}

/** An attachment whose file will be stored. */
export interface IMessageResourceEntry extends AttachmentIdentity {
  readonly sha256: string;
  readonly sourcePath: string;
}

/*
 * Converts one message that was read beforehand, through an MboxProcessor made for this call
 * alone.
 */
import type { WorkerFsApi } from "../../../../../../filesystem/worker/worker-fs-api.ts";
import type { MboxMessage } from "../reading/mbox-message.ts";
import type { EmailMessage } from "./email-message.ts";
import { MboxProcessor } from "./mbox-processor.ts";
import type { MboxProcessorOptions } from "./mbox-processor-config.ts";

type ConversionOptions = Pick<
  MboxProcessorOptions,
  | "includeRawContent"
  | "extractAttachments"
  | "saveAttachmentFiles"
  | "attachmentsDir"
  | "datastoreBasePath"
  | "includeFields"
>;

/** Reads a single message of an archive. */
export function messageToJsonObject(
  message: MboxMessage,
  options: ConversionOptions = {},
  fsApi?: WorkerFsApi,
): Promise<EmailMessage> {
  // A rejection goes straight to the caller; only the batch methods count failures and go on.
  return new MboxProcessor(options, fsApi).convertMessage(message);
}

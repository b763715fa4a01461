import type { AttachmentFilter } from "./should-extract-attachment.ts";

export interface IncludedFields {
  readonly headers: boolean;
  readonly textContent: boolean;
  readonly htmlContent: boolean;
  readonly flags: boolean;
  readonly labels: boolean;
}

export interface MboxProcessorConfig {
  readonly includeRawContent: boolean;
  readonly extractAttachments: boolean;
  readonly saveAttachmentFiles: boolean;
  readonly attachmentsDir: string;
  /** Paths of attachments are told relative to it. */
  readonly datastoreBasePath?: string | undefined;
  readonly includeFields: IncludedFields;
  readonly attachmentFilter?: AttachmentFilter | undefined;
  /** The rest concerns whole archives. */
  readonly maxMessages: number;
  readonly gzipped: boolean;
  readonly prettyPrint: boolean;
  readonly streamOutput: boolean;
}

export type MboxProcessorOptions = Partial<Omit<MboxProcessorConfig, "includeFields">> & {
  readonly includeFields?: Partial<IncludedFields> | undefined;
};

const DEFAULTS: MboxProcessorConfig = {
  includeRawContent: false,
  extractAttachments: true,
  saveAttachmentFiles: false,
  attachmentsDir: "./attachments",
  includeFields: { headers: true, textContent: true, htmlContent: true, flags: true, labels: true },
  maxMessages: Number.POSITIVE_INFINITY,
  gzipped: false,
  prettyPrint: false,
  streamOutput: false,
};

export function completeConfig({ includeFields, ...options }: MboxProcessorOptions): MboxProcessorConfig {
  const config = { ...DEFAULTS, ...options, includeFields: { ...DEFAULTS.includeFields, ...includeFields } };
  return config.extractAttachments ? config : { ...config, attachmentFilter: undefined };
}

import { z } from "zod";

/** In the order in which a bundle passes through them. */
export type SupportBundleStage = "choosing" | "collecting" | "packaging" | "save-dialog" | "saving";

export type SupportBundleResult =
  | {
      readonly outcome: "saved";
      readonly operationId: string;
      readonly filePath: string;
      readonly bundleFileName: string;
    }
  | { readonly outcome: "cancelled"; readonly operationId: string; readonly reason: string }
  | {
      readonly outcome: "timedOut";
      readonly operationId: string;
      readonly stage: SupportBundleStage;
      readonly error: string;
    }
  | { readonly outcome: "failed"; readonly operationId: string; readonly error: string };

/** Only one bundle is made at a time. */
export type CreateBundleAnswer =
  SupportBundleResult | { readonly outcome: "alreadyInProgress"; readonly operationId: string };

export interface CancelBundleAnswer {
  readonly status: "notFound" | "alreadyTerminal" | "cancelRequested" | "notCancellableStage";
  readonly operationId: string;
  readonly stage?: SupportBundleStage | "cancelling";
}

/** What a packed bundle holds, and what could not be found out. */
export interface BundleContents {
  readonly files: readonly { readonly name: string; readonly sizeBytes: number }[];
  readonly missing: readonly MissingBundleFile[];
}

export interface MissingBundleFile {
  readonly name: string;
  readonly reason: string;
}

export interface BundleProgress {
  readonly operationId: string;
  readonly stage: SupportBundleStage | "cancelling";
  /** While somebody looks through it. */
  readonly contents?: BundleContents;
}

/** A picture is a data address. */
export interface BundleFileContent {
  readonly kind: "text" | "picture";
  readonly content: string;
  /** Whether the text goes on. */
  readonly isCut: boolean;
}

const OperationIdSchema = z.string().nonempty().max(200);

export const CreateBundleRequestSchema = z
  .object({
    operationId: OperationIdSchema.optional(),
    /** Waits with the packed bundle until its contents are approved. */
    review: z.boolean().optional(),
  })
  .optional();

export const CancelBundleRequestSchema = z.object({ operationId: OperationIdSchema });
export const ReadBundleFileRequestSchema = z.object({ operationId: OperationIdSchema, name: z.string() });

export const ApproveBundleRequestSchema = z.object({
  operationId: OperationIdSchema,
  /** Names of files that the person wants to keep to themselves. */
  leftOut: z.array(z.string()).max(200).readonly(),
});

export type CreateBundleRequest = z.infer<typeof CreateBundleRequestSchema>;
export type CancelBundleRequest = z.infer<typeof CancelBundleRequestSchema>;
export type ReadBundleFileRequest = z.infer<typeof ReadBundleFileRequestSchema>;
export type ApproveBundleRequest = z.infer<typeof ApproveBundleRequestSchema>;

import { z } from "zod";
import { OfProjectSchema } from "./project-requests.ts";

const BlockMetadataSchema = z.record(z.string(), z.unknown());

/** Where a document begins. All is null where there is none. */
export const DocumentRootRefSchema = z.object({
  rootUid: z.string().nullable(),
  rootBlockId: z.int().nullable(),
  datastoreId: z.int().nullable(),
});
export type DocumentRootRef = z.infer<typeof DocumentRootRefSchema>;

export const DocumentBlockSchema = z.object({
  _id: z.int(),
  sourceUid: z.string(),
  content: z.string(),
  markdown: z.string(),
  sequence: z.int(),
  structureType: z.string().nullable(),
  container: z.int().nullable(),
  metadata: BlockMetadataSchema.nullable(),
  createdTime: z.number(),
  editedTime: z.number(),
});
export type DocumentBlock = z.infer<typeof DocumentBlockSchema>;

/** One of a project's documents. */
export const DocumentViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  isDefault: z.boolean(),
  sequence: z.int(),
  createdTime: z.number(),
  editedTime: z.number(),
});
export type DocumentView = z.infer<typeof DocumentViewSchema>;

/** Without a `viewId` it is about the default document. */
export const OfDocumentSchema = OfProjectSchema.extend({ viewId: z.string().min(1).optional() });
export type OfDocument = z.infer<typeof OfDocumentSchema>;

export const DocumentBlockInputSchema = z.object({
  content: z.string(),
  structureType: z.string().optional(),
  metadata: BlockMetadataSchema.optional(),
  viewId: z.string().min(1).optional(),
});
export type DocumentBlockInput = z.infer<typeof DocumentBlockInputSchema>;

export const CreateDocumentBlockRequestSchema = OfProjectSchema.extend(DocumentBlockInputSchema.shape);
export type CreateDocumentBlockRequest = z.infer<typeof CreateDocumentBlockRequestSchema>;

export const OfDocumentBlockSchema = OfProjectSchema.extend({ sourceUid: z.string().min(1) });
export type OfDocumentBlock = z.infer<typeof OfDocumentBlockSchema>;

export const UpdateDocumentBlockRequestSchema = OfDocumentBlockSchema.extend({ content: z.string() });
export type UpdateDocumentBlockRequest = z.infer<typeof UpdateDocumentBlockRequestSchema>;

/** A paragraph as the document editor saves it. Of one that stays as it is, the id is enough. */
export const DocumentRowSchema = z.object({
  sourceUid: z
    .string()
    .min(1)
    .optional()
    .describe("That of the paragraph which it was. Alone, it leaves that as it is. New paragraphs need none"),
  content: z.string().optional().describe("The bare text"),
  markdown: z.string().optional().describe("The text with its formatting"),
  /** Its `entity` tells what kind of paragraph it is. */
  metadata: BlockMetadataSchema.nullable().optional(),
  /** Whether the project's assistant is to follow it. Nothing else marks a paragraph so. */
  isInstruction: z.boolean().optional(),
});
export type DocumentRow = z.infer<typeof DocumentRowSchema>;

export const ReplaceDocumentContentRequestSchema = OfDocumentSchema.extend({
  rows: z.array(DocumentRowSchema),
  /** The `revisionOf` the paragraphs that were edited. When there are others by now, nothing is written. */
  basis: z.string().optional(),
});
export type ReplaceDocumentContentRequest = z.infer<typeof ReplaceDocumentContentRequestSchema>;

export const CreateDocumentViewRequestSchema = OfDocumentSchema.extend({ name: z.string() });
export type CreateDocumentViewRequest = z.infer<typeof CreateDocumentViewRequestSchema>;

export const OfDocumentViewSchema = OfProjectSchema.extend({ viewId: z.string().min(1) });
export type OfDocumentView = z.infer<typeof OfDocumentViewSchema>;

export const RenameDocumentViewRequestSchema = OfDocumentViewSchema.extend({ name: z.string() });
export type RenameDocumentViewRequest = z.infer<typeof RenameDocumentViewRequestSchema>;

export const FindInDocumentsRequestSchema = z.object({
  vaultId: z.string().min(1),
  /** As somebody typed it. */
  query: z.string(),
  limit: z.int().positive().default(20),
});
export type FindInDocumentsRequest = z.input<typeof FindInDocumentsRequestSchema>;

/** A document with a text that was looked for. */
export interface FoundDocument {
  readonly projectId: number;
  readonly projectName: string;
  /** That of its `DocumentView`. */
  readonly documentId: string;
  readonly documentName: string;
  /** The paragraph; missing where the document is called like that. */
  readonly sourceUid?: string;
  /** What stands around the first find. */
  readonly text: string;
  readonly editedTime: number;
}

export const ListLatestDocumentsRequestSchema = z.object({
  vaultId: z.string().min(1),
  limit: z.int().positive().default(10),
});
export type ListLatestDocumentsRequest = z.input<typeof ListLatestDocumentsRequestSchema>;

/** A document in which something is written. */
export interface LatestDocument {
  readonly projectId: number;
  readonly projectName: string;
  /** That of its `DocumentView`. */
  readonly documentId: string;
  readonly documentName: string;
  /** Its first line that isn't empty. */
  readonly text: string;
  readonly editedTime: number;
}

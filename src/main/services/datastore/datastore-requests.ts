import { z } from "zod";
import { AiAccessSchema, DatastoreIconValueSchema, DatastoreListRowSchema } from "./datastore-records.ts";

export const OfVaultSchema = z.object({
  vaultId: z.string().min(1).describe('The vault\'s id in its long form, which begins with "vault-"'),
});
const OutcomeSchema = z.object({ success: z.boolean(), error: z.string().optional() });

export const GetDatastoreByIdRequestSchema = OfVaultSchema.extend({
  id: z.int().describe("The datastore's `_id`"),
});
export const GetDatastoreByGuidRequestSchema = OfVaultSchema.extend({ guid: z.string() });

export const CheckDatastoreNameUniquenessRequestSchema = OfVaultSchema.extend({ name: z.string() });
export const CheckDatastoreNameUniquenessResponseSchema = z.object({
  exists: z.boolean(),
  existingDatastoreId: z.int().optional(),
});

export const RenameDatastoreRequestSchema = GetDatastoreByIdRequestSchema.extend({ newName: z.string() });
export type RenameDatastoreRequest = z.infer<typeof RenameDatastoreRequestSchema>;
export const RenameDatastoreResponseSchema = OutcomeSchema.extend({
  oldName: z.string().optional(),
  newName: z.string().optional(),
});

export const UpdateDatastoreDescriptionRequestSchema = GetDatastoreByIdRequestSchema.extend({
  description: z.string(),
});
export type UpdateDatastoreDescriptionRequest = z.infer<typeof UpdateDatastoreDescriptionRequestSchema>;
export const UpdateDatastoreDescriptionResponseSchema = OutcomeSchema.extend({
  description: z.string().optional(),
  /** The history tells what it was. */
  oldDescription: z.string().optional(),
});

export const DatastorePropertyUpdateSchema = z.object({ key: z.string(), value: z.string().nullable() });
export type DatastorePropertyUpdate = z.infer<typeof DatastorePropertyUpdateSchema>;
export const UpdateDatastorePropertyRequestSchema = GetDatastoreByIdRequestSchema.extend({
  updates: z.array(DatastorePropertyUpdateSchema),
});
export type UpdateDatastorePropertyRequest = z.infer<typeof UpdateDatastorePropertyRequestSchema>;
export const UpdateDatastorePropertyResponseSchema = OutcomeSchema;

export const SetDatastoreIconRequestSchema = GetDatastoreByIdRequestSchema.extend({
  icon: DatastoreIconValueSchema.nullable().describe("null brings back the icon of the datasource"),
});

export const SetAiAccessRequestSchema = GetDatastoreByIdRequestSchema.extend({ aiAccess: AiAccessSchema });
export type SetAiAccessRequest = z.infer<typeof SetAiAccessRequestSchema>;
export const SetAiAccessResponseSchema = OutcomeSchema;

export const GetAiAccessRequestSchema = GetDatastoreByIdRequestSchema;
export type GetAiAccessRequest = z.infer<typeof GetAiAccessRequestSchema>;
/** null for a datastore that does not exist or is closed to the caller. */
export const GetAiAccessResponseSchema = z.object({ aiAccess: AiAccessSchema.nullable() });
export type GetAiAccessResponse = z.infer<typeof GetAiAccessResponseSchema>;

export const SetDatasourceAiAccessRequestSchema = OfVaultSchema.extend({
  datasourceId: z.int(),
  aiAccess: AiAccessSchema,
});
export type SetDatasourceAiAccessRequest = z.infer<typeof SetDatasourceAiAccessRequestSchema>;
export const SetDatasourceAiAccessResponseSchema = OutcomeSchema;

export const ListDatastoresRequestSchema = OfVaultSchema.extend({
  datasourceName: z.string().optional().describe('The exact name of a datasource, such as "roam-research"'),
  limit: z.int().min(1).max(100).default(50),
  offset: z.int().min(0).default(0),
});
export type ListDatastoresRequest = z.infer<typeof ListDatastoresRequestSchema>;
export const ListDatastoresResponseSchema = z.object({
  datastores: z.array(DatastoreListRowSchema),
  nextOffset: z.int().optional().describe("Where the list goes on"),
});
export type ListDatastoresResponse = z.infer<typeof ListDatastoresResponseSchema>;

export const DeleteDatastoreRequestSchema = GetDatastoreByIdRequestSchema.extend({
  deleteFiles: z
    .boolean()
    .optional()
    .describe("Unless it is false, what was imported is removed from the disk too"),
});
export type DeleteDatastoreRequest = z.infer<typeof DeleteDatastoreRequestSchema>;
export const DeleteDatastoreResponseSchema = OutcomeSchema.extend({
  deletedDatastore: z.object({ _id: z.int(), guid: z.string(), name: z.string() }).optional(),
  blocksDeleted: z.int().optional(),
  filesDeleted: z.boolean().optional(),
  errorCode: z.string().optional(),
});
export type DeleteDatastoreResponse = z.infer<typeof DeleteDatastoreResponseSchema>;

export const PreviewDeletionRequestSchema = OfVaultSchema.extend({
  datastoreIds: z.array(z.int()),
  /** Only this document of a project, whose datastore it is. */
  documentUid: z.string().optional(),
});
export type PreviewDeletionRequest = z.infer<typeof PreviewDeletionRequestSchema>;
export const PreviewDeletionResponseSchema = z.object({
  /** Summaries and translations that go with them. */
  derivedTextCount: z.int(),
  /** Packages for AI programs that hold something of them. */
  packageCount: z.int(),
  /** Whether a database that another one has replaced still holds what the vault loses. */
  hasOldDatabase: z.boolean(),
});
export type PreviewDeletionResponse = z.infer<typeof PreviewDeletionResponseSchema>;

export const BulkDeleteDatastoreRequestSchema = OfVaultSchema.extend({
  datastoreGuids: z.array(z.string()),
  deleteFiles: z.boolean().optional(),
});
export type BulkDeleteDatastoreRequest = z.infer<typeof BulkDeleteDatastoreRequestSchema>;
export const BulkDeleteAcknowledgmentSchema = z.object({
  accepted: z.boolean(),
  taskId: z.string(),
  message: z.string(),
});
export type BulkDeleteAcknowledgment = z.infer<typeof BulkDeleteAcknowledgmentSchema>;

export const BulkDeleteItemResultSchema = z.object({
  guid: z.string(),
  name: z.string(),
  success: z.boolean(),
  blocksDeleted: z.int().optional(),
  filesDeleted: z.boolean().optional(),
  error: z.string().optional(),
  errorCode: z.string().optional(),
});
export type BulkDeleteItemResult = z.infer<typeof BulkDeleteItemResultSchema>;

import type { z } from "zod";
import {
  type WorkspaceManifestEntry,
  WorkspaceManifestEntrySchema,
} from "../../workspace/agent-workspace.ts";

export const WorkspaceFileListingSchema = WorkspaceManifestEntrySchema.pick({
  logicalPath: true,
  attachmentId: true,
  grantId: true,
  sourceKind: true,
  custodyTier: true,
  resourceUri: true,
  mimeType: true,
  byteCount: true,
  originalName: true,
  materializedAt: true,
});
type WorkspaceFileListing = z.output<typeof WorkspaceFileListingSchema>;

/** What callers get to know of a file. */
export const toWorkspaceFileListing = (entry: WorkspaceManifestEntry): WorkspaceFileListing =>
  WorkspaceFileListingSchema.parse(entry);

import type {
  DocumentBlock,
  DocumentBlockInput,
  DocumentRootRef,
  DocumentRow,
  DocumentView,
} from "../../../../../shared/projects/project-documents.ts";
import type { Outcome } from "../../../../../shared/projects/project-record.ts";

/** The documents of projects. Without a `viewId` it is about a project's default document. */
export interface ProjectDocuments {
  getDocumentRoot(vaultId: string, projectId: number, viewId?: string): Promise<DocumentRootRef>;
  listDocumentBlocks(
    vaultId: string,
    projectId: number,
    viewId?: string,
  ): Promise<{ blocks: DocumentBlock[] }>;
  createDocumentBlock(
    vaultId: string,
    projectId: number,
    input: DocumentBlockInput,
  ): Promise<Outcome<{ block: DocumentBlock }>>;
  updateDocumentBlock(
    vaultId: string,
    projectId: number,
    sourceUid: string,
    content: string,
  ): Promise<Outcome>;
  deleteDocumentBlock(vaultId: string, projectId: number, sourceUid: string): Promise<Outcome>;
  replaceDocumentContent(
    vaultId: string,
    projectId: number,
    rows: readonly DocumentRow[],
    viewId?: string,
  ): Promise<Outcome>;
  listDocumentViews(vaultId: string, projectId: number): Promise<{ views: DocumentView[] }>;
  createDocumentView(
    vaultId: string,
    projectId: number,
    name: string,
    options?: { readonly viewId?: string | undefined },
  ): Promise<Outcome<{ view: DocumentView }>>;
  renameDocumentView(vaultId: string, projectId: number, viewId: string, name: string): Promise<Outcome>;
  deleteDocumentView(vaultId: string, projectId: number, viewId: string): Promise<Outcome>;
}

/*
 * Connects the document channels of the window with the handlers that answer them. Calling it only
 * registers: a request that comes later goes unchanged to its handler, and what the handler
 * returns, promise or value, becomes the answer. Errors are not caught on the way.
 */
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { DocumentHandlers } from "./document-handlers.ts";
import type { ProjectSubsystem } from "./project-subsystem.ts";

/** Lets the window show and write the documents of projects. */
export function answerDocumentRequests(
  subsystem: Pick<ProjectSubsystem, "onIpcEvent">,
  handlers: DocumentHandlers,
): void {
  const channels = ProjectIpcChannel;
  // Wrapped in an arrow function, as are those below, so that the method is called on handlers and
  // keeps its this.
  subsystem.onIpcEvent(channels.GET_DOCUMENT_ROOT, (request) => handlers.handleGetDocumentRoot(request));
  subsystem.onIpcEvent(channels.LIST_DOCUMENT_BLOCKS, (request) =>
    handlers.handleListDocumentBlocks(request),
  );
  subsystem.onIpcEvent(channels.CREATE_DOCUMENT_BLOCK, (request) =>
    handlers.handleCreateDocumentBlock(request),
  );
  subsystem.onIpcEvent(channels.UPDATE_DOCUMENT_BLOCK, (request) =>
    handlers.handleUpdateDocumentBlock(request),
  );
  subsystem.onIpcEvent(channels.DELETE_DOCUMENT_BLOCK, (request) =>
    handlers.handleDeleteDocumentBlock(request),
  );
  subsystem.onIpcEvent(channels.REPLACE_DOCUMENT_CONTENT, (request) =>
    handlers.handleReplaceDocumentContent(request),
  );
  // These requests concern whole documents, which are called views, and no longer the blocks
  // within one.
  subsystem.onIpcEvent(channels.LIST_DOCUMENT_VIEWS, (request) => handlers.handleListDocumentViews(request));
  subsystem.onIpcEvent(channels.CREATE_DOCUMENT_VIEW, (request) =>
    handlers.handleCreateDocumentView(request),
  );
  subsystem.onIpcEvent(channels.RENAME_DOCUMENT_VIEW, (request) =>
    handlers.handleRenameDocumentView(request),
  );
  subsystem.onIpcEvent(channels.DELETE_DOCUMENT_VIEW, (request) =>
    handlers.handleDeleteDocumentView(request),
  );
  subsystem.onIpcEvent(channels.FIND_IN_DOCUMENTS, (request) => handlers.handleFindInDocuments(request));
  subsystem.onIpcEvent(channels.LIST_LATEST_DOCUMENTS, (request) =>
    handlers.handleListLatestDocuments(request),
  );
}

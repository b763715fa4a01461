/*
 * Narrows the services behind the attachment actions to the methods these may call, with a
 * function that opens them on demand.
 */
import type { AttachmentGrantService } from "../../memory/attachments/attachment-grant-service.ts";
import type { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import type { RunScopes } from "./run-scopes.ts";

export interface AttachmentServices {
  readonly grantService: Pick<AttachmentGrantService, "createGrant" | "assertGrantActive">;
  readonly workspaceService: Pick<
    AgentWorkspaceService,
    | ("findFirstWorkspace" | "findWorkspace" | "getWorkspace")
    | ("listAttached" | "listManifest" | "readManifestFile")
  >;
}

export interface AttachmentActionDeps {
  /** Their databases are opened for whoever first needs them. */
  readonly openServices: () => Promise<AttachmentServices>;
  /**
   * Only find is offered: an action can look up its run but cannot begin one.
   */
  readonly runScopes: Pick<RunScopes, "find">;
}

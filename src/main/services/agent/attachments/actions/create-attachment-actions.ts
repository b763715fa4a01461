import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import type { AttachmentActionDeps } from "./attachment-action-deps.ts";
import { createAttachBlockAction } from "./create-attach-block-action.ts";
import { createWorkspaceListAction } from "./create-workspace-list-action.ts";
import { createWorkspaceReadAction } from "./create-workspace-read-action.ts";

/** What agents can do with attachments themselves. */
export function createAttachmentActions(deps: AttachmentActionDeps): ActionDefinition[] {
  return [createAttachBlockAction(deps), createWorkspaceListAction(deps), createWorkspaceReadAction(deps)];
}

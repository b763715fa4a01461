export type AgentWorkspaceErrorCode =
  | "write_mode_requires_checkpoint"
  | "workspace_denied_root"
  | "write_failed"
  | "present_text_not_kept"
  | "manifest_entry_missing"
  | "read_too_large"
  | "workspace_missing"
  | "workspace_inactive"
  | "workspace_path_escape"
  | "invalid_logical_path"
  | "invalid_content";

/** Why a file of an agent can't be read or written. */
export class AgentWorkspaceError extends Error {
  override readonly name = "AgentWorkspaceError";
  readonly code: AgentWorkspaceErrorCode;

  constructor(code: AgentWorkspaceErrorCode, message: string = code, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

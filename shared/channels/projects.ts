/** What the window asks about projects. Each answer says itself whether it worked. */
export const ProjectIpcChannel = {
  CREATE: "project:create",
  LIST: "project:list",
  GET: "project:get",
  UPDATE: "project:update",
  UPDATE_WORKSPACE_LAYOUT: "project:update-workspace-layout",
  ARCHIVE: "project:archive",
  UNARCHIVE: "project:unarchive",
  DELETE: "project:delete",

  ADD_MEMBER: "project:add-member",
  REMOVE_MEMBER: "project:remove-member",
  LIST_MEMBERS: "project:list-members",

  LIST_SCOPE_RULES: "project:list-scope-rules",
  /** Fails with `SCOPE_WIDENING_REQUIRES_CONFIRMATION` until the user has agreed to what it changes. */
  ADD_SCOPE_RULE: "project:add-scope-rule",
  UPDATE_SCOPE_RULE: "project:update-scope-rule",
  REMOVE_SCOPE_RULE: "project:remove-scope-rule",
  /** Adds and removes rules, all of them or none. */
  CHANGE_SCOPE: "project:change-scope",
  /** Counts what the project covers right now. */
  GET_SCOPE_SUMMARY: "project:get-scope-summary",
  /** Answered with `CoveredEntries`. */
  LIST_COVERED_ENTRIES: "project:list-covered-entries",
  /** Names some of the datastores that the project covers right now. */
  GET_SCOPE_PREVIEW: "project:get-scope-preview",
  /** Tells which conversations a rule would let read more. */
  DETECT_SCOPE_WIDENING: "project:detect-scope-widening",

  GET_AGENT_CONFIG: "project:get-agent-config",
  UPDATE_AGENT_CONFIG: "project:update-agent-config",

  GET_DOCUMENT_ROOT: "project:get-document-root",
  LIST_DOCUMENT_BLOCKS: "project:list-document-blocks",
  CREATE_DOCUMENT_BLOCK: "project:create-document-block",
  UPDATE_DOCUMENT_BLOCK: "project:update-document-block",
  DELETE_DOCUMENT_BLOCK: "project:delete-document-block",
  REPLACE_DOCUMENT_CONTENT: "project:replace-document-content",
  LIST_DOCUMENT_VIEWS: "project:list-document-views",
  CREATE_DOCUMENT_VIEW: "project:create-document-view",
  RENAME_DOCUMENT_VIEW: "project:rename-document-view",
  DELETE_DOCUMENT_VIEW: "project:delete-document-view",
  /** Finds what is written in projects, as `FoundDocument`. No other search does. */
  FIND_IN_DOCUMENTS: "project:find-in-documents",
  /** In which documents somebody wrote last, as `LatestDocument`. */
  LIST_LATEST_DOCUMENTS: "project:list-latest-documents",
} as const;

export const ProjectEventType = {
  SERVICE_INITIALIZED: "project:service-initialized",
  CREATED: "project:created",
  UPDATED: "project:updated",
  ARCHIVED: "project:archived",
  UNARCHIVED: "project:unarchived",
  DELETED: "project:deleted",
  MEMBER_ADDED: "project:member-added",
  MEMBER_REMOVED: "project:member-removed",
  SCOPE_RULE_ADDED: "project:scope-rule-added",
  SCOPE_RULE_UPDATED: "project:scope-rule-updated",
  SCOPE_RULE_REMOVED: "project:scope-rule-removed",
} as const;

/** What `CACHE_INVALIDATE` calls the matters of projects. */
export const ProjectEntity = {
  PROJECTS: "projects",
  MEMBERS: "project-members",
  SCOPE_RULES: "scope-rules",
  /** What the documents of projects hold. */
  BLOCKS: "project-blocks",
} as const;
export type ProjectEntity = (typeof ProjectEntity)[keyof typeof ProjectEntity];

/** The code with which a rule is refused that lets conversations read more. */
export const SCOPE_WIDENING_REQUIRES_CONFIRMATION = "SCOPE_WIDENING_REQUIRES_CONFIRMATION";

// They tell where files lie on this machine, what is in them, or let one recognise their content.
const ATTACHMENT_CUSTODY_FIELDS = [
  "rootPath",
  "materializedPath",
  "originalName",
  "resourceUri",
  "content",
  "contentHash",
  "manifestHash",
  "scopeLockHash",
  "sourceRefHash",
];

/** What no outside AI client ever sees of a receipt. A dot leads into a JSON column. */
export const RECEIPT_MCP_STRIP_FIELDS: readonly string[] = [
  "policy_decisions",
  "hitl_outcome.userReasoning",
  "cost_preview_outcome.userReasoning",
  "content_hash_prefix",
  "target_path",
  ...ATTACHMENT_CUSTODY_FIELDS,
  "contentHashPrefix",
  "targetPath",
];

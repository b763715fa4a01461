/** The actions that pages may run by themselves. Each must be offered in the application ("in-app"). */
export const rendererInvocableActionIds: ReadonlySet<string> = new Set([
  "action.list",
  "agent.context.compact",
  "block.previewAiMetadata",
  "block.resolveFile",
  "block.resolveFilePath",
  "navigation.blockDetails",
  "navigation.blockHierarchy",
  "navigation.getBlockContext",
]);

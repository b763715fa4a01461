/** The actions that pages may run by themselves. Each must be offered in the application ("in-app"). */
export const rendererInvocableActionIds: ReadonlySet<string> = new Set([
  "action.list",
  "agent.context.compact",
  "block.previewAiMetadata",
  "block.resolveFile",
  "block.resolveFilePath",
  "context.package.cancel",
  "context.package.delete",
  "context.package.generate",
  "context.package.list",
  "context.package.locate",
  "context.package.preview",
  "context.package.readManifest",
  "context.package.readText",
  "navigation.blockDetails",
  "navigation.blockHierarchy",
  "navigation.getBlockContext",
]);

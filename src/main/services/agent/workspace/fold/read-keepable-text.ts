import { decodeAgentText } from "../../../../features/import-v2/plugins/filesystem/classification/classify-agent-file.ts";
import { passesOver } from "../../../../features/import-v2/plugins/filesystem/walk/passes-over.ts";

export interface FileInWorkspace {
  readonly rootPath: string;
  readonly logicalPath: string;
  readonly bytes: Uint8Array;
}

/** What a file says, as far as it is text, and whether the vault can keep that. */
export async function readKeepableText({ rootPath, logicalPath, bytes }: FileInWorkspace) {
  const text = decodeAgentText(bytes);
  return { text, isKeepable: text !== undefined && !(await passesOver(rootPath, logicalPath)) };
}

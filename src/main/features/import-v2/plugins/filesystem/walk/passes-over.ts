import { relative } from "node:path";
import { type WalkWarning, walk } from "./walk.ts";

/** An agent's files all count, whatever their names. */
export const WALK_OF_AGENT_FILES = { isComplete: true, treatPackageBundlesAsFolders: true } as const;

const ALWAYS: readonly WalkWarning["reason"][] = ["mandatory-blacklist", "noise"];

/** Whether imports never read a file in the folder of an agent, such as ".ssh/config". Only its own folders are looked at. */
export async function passesOver(rootPath: string, logicalPath: string): Promise<boolean> {
  const leadsThere = (relativePath: string) =>
    `${logicalPath.normalize()}/`.startsWith(`${relativePath.replaceAll("\\", "/").normalize()}/`);
  let isPassedOver = false;
  const entries = walk(rootPath, {
    ...WALK_OF_AGENT_FILES,
    hashSizeThresholdBytes: null,
    skipHeadBytes: true,
    isLeftOut: (absolutePath) => !leadsThere(relative(rootPath, absolutePath)),
    onWarning: ({ reason, relativePath }) => {
      isPassedOver ||= ALWAYS.includes(reason) && leadsThere(relativePath);
    },
  });
  for await (const _ of entries);
  return isPassedOver;
}

import { copyFileSync, existsSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

export interface ProgramCall {
  readonly command: string;
  readonly args: readonly string[];
}

const SCRIPT = "../../../dist/mcp-bridge/mcp-bridge.cjs";
const TAG = "[MCPBridgeSubsystem]";

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.program");

/** How AI programs start the one that leads them here. */
export function findBridgeProgram(
  resourceFolder: string,
  userDataFolder: string,
  platform: NodeJS.Platform = process.platform,
): ProgramCall {
  if (platform !== "win32") return { command: join(resourceFolder, "mcp-bridge"), args: [] };
  const command = join(resourceFolder, "mcp-bridge.exe");
  // Only an installed application has it.
  if (!existsSync(command)) return { command: process.execPath, args: [join(resourceFolder, SCRIPT)] };
  return { command: ensureStableBridgePath(command, userDataFolder) ?? command, args: [] };
}

/** An update moves the application, and AI programs keep the path that they were given. Nothing where that fails. */
function ensureStableBridgePath(command: string, userDataFolder: string): string | undefined {
  const stablePath = join(userDataFolder, "mcp-bridge.exe");
  try {
    copyFileSync(command, stablePath);
    logger.info(`${TAG} Copied bridge to stable path: ${stablePath}`);
    return stablePath;
  } catch (error) {
    logger.warn(`${TAG} Failed to copy bridge to stable path, MCP config will use versioned path`, { error });
    return undefined;
  }
}

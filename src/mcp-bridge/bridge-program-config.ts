import { existsSync, readFileSync } from "node:fs";

export interface BridgeProgramConfig {
  readonly socketPath: string;
  readonly tokenPath: string;
  readonly token: string;
}

const IS_RUNNING = "Is the Kestrune app running?";

/** Gives lines that say what is missing where the program can't start. */
export function readBridgeConfig({
  KESTRUNE_SOCKET_PATH: socketPath,
  KESTRUNE_TOKEN_PATH: tokenPath,
}: NodeJS.ProcessEnv): BridgeProgramConfig | readonly string[] {
  if (!socketPath) return ["KESTRUNE_SOCKET_PATH environment variable is required"];
  if (!tokenPath) return ["KESTRUNE_TOKEN_PATH environment variable is required"];
  if (!existsSync(tokenPath)) return [`Token file not found: ${tokenPath}`, IS_RUNNING];
  const token = readToken(tokenPath);
  return token ? { socketPath, tokenPath, token } : ["Token file is empty"];
}

/** Empty where there is none. */
export function readToken(tokenPath: string): string {
  return existsSync(tokenPath) ? readFileSync(tokenPath, "utf8").trim() : "";
}

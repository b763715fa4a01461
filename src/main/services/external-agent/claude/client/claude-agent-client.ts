import type { Options, SDKUserMessage, SpawnOptions } from "@anthropic-ai/claude-agent-sdk";
import { spawnRuntimeProcess } from "../../process/spawn-runtime-process.ts";

export interface ClaudeQueryRequest {
  readonly prompt: string | AsyncIterable<SDKUserMessage>;
  readonly options: Options;
}

/** What the program says, in its order. */
export interface ClaudeQuery extends AsyncIterable<unknown> {
  close?(): void;
}

export interface ClaudeModel {
  readonly value: string;
  readonly displayName?: string;
}

/** Starts Claude's program. */
export interface ClaudeAgentClient {
  query(request: ClaudeQueryRequest): Promise<ClaudeQuery>;
  listSupportedModels?(request: ClaudeQueryRequest): Promise<readonly ClaudeModel[]>;
}

const MODELS_TIMEOUT_MS = 15_000;

/** The maker's library is large: it is loaded with the first use. */
export const claudeAgentClient: ClaudeAgentClient = {
  query: startQuery,
  async listSupportedModels(request) {
    const query = await startQuery(request);
    const timeout = Promise.withResolvers<never>();
    const timer = setTimeout(() => {
      timeout.reject(new Error(`Claude supportedModels() timed out after ${MODELS_TIMEOUT_MS}ms`));
    }, MODELS_TIMEOUT_MS);
    try {
      return await Promise.race([query.supportedModels(), timeout.promise]);
    } finally {
      clearTimeout(timer);
      // A program that hangs answers this neither, and closing it fails what it hasn't answered.
      query.interrupt().catch(() => {});
      query.close();
    }
  },
};

async function startQuery({ prompt, options }: ClaudeQueryRequest) {
  const { query } = await import("@anthropic-ai/claude-agent-sdk");
  return query({ prompt, options: { ...options, spawnClaudeCodeProcess } });
}

/** So that it ends with the application, together with whatever it starts itself. */
function spawnClaudeCodeProcess({ command, args, cwd, env }: SpawnOptions) {
  return spawnRuntimeProcess({ executablePath: command, args, cwd, env: env as Record<string, string> });
}

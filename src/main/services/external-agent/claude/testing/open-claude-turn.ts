/*
 * Sets up for a test an adapter in a temporary folder, a tool bridge of mock functions and the
 * context of one turn. Nothing is started here: the test passes the context to the adapter, and
 * what the turn emits gathers in the shared events array.
 */
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createDefaultInstances } from "../../instances/default-provider-instances.ts";
import type {
  ExternalTool,
  ExternalToolResult,
  ExternalTurnStartContext,
} from "../../runtime/external-runtime-adapter.ts";
import type { ExternalRuntimeEvent } from "../../runtime/external-runtime-event.ts";
import { ClaudeRuntimeAdapter, type ClaudeRuntimeAdapterOptions } from "../claude-runtime-adapter.ts";

const SEARCH: ExternalTool = {
  name: "mail_search",
  description: "Searches",
  sideEffectClass: "read",
  inputSchema: { type: "object", properties: { q: { type: "string" } }, required: ["q"] },
};

/** A turn that is ready to start, in a home without anything of the person's own. */
export function openClaudeTurn(options: ClaudeRuntimeAdapterOptions = {}) {
  const folder = tempFolder();
  // The test's options come last and replace a default whole: an inheritedEnv given there must
  // bring its own HOME and PATH.
  const adapter = new ClaudeRuntimeAdapter({
    embeddedRuntimeRootPath: join(folder, "managed"),
    inheritedEnv: { HOME: folder, PATH: process.env.PATH, CLAUDE_CODE_OAUTH_TOKEN: "signed-in" },
    ...options,
  });
  // Registered at once, so the adapter is shut down even if the test fails halfway. It ties this
  // function to a running test.
  onTestFinished(() => adapter.shutdown());
  const events: ExternalRuntimeEvent[] = [];
  // The result mixes plain text with an item that is none, and adds two private fields, so that a
  // test can tell what reaches the program from what stays behind.
  const toolBridge = {
    listTools: vi.fn(async (): Promise<ExternalTool[]> => [SEARCH]),
    callTool: vi.fn(
      async (): Promise<ExternalToolResult> => ({
        content: [{ type: "text", text: "The heron is fed." }, { type: "picture" }],
        _meta: { own: "hidden" },
        privateMeta: { own: "hidden" },
      }),
    ),
    expire: vi.fn(),
  };
  const scope = { userId: "ada", vaultId: "vault-1", threadId: "thread-1", scopeLockHash: "hash" };
  const context: ExternalTurnStartContext = {
    runId: "run-1",
    executionId: "execution-1",
    scope,
    toolBridge,
    instance: createDefaultInstances()[1]!,
    request: { ...scope, instanceId: "default-claude", consentVersion: "1", message: "Is the heron fed?" },
    // The adapter hands it to nobody.
    executionContext: {} as ExecutionContext,
    emit: (event) => void events.push(event),
  };
  // Reads the array anew at each call, so it also shows events that came after the turn was
  // opened.
  const kinds = () => events.map(({ type }) => type.replace("agent.external.", ""));
  return { adapter, context, events, folder, kinds, toolBridge };
}

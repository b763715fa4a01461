import { SourceNumbers } from "../../agent/engine/steps/tool-calls/source-numbers.ts";
import { toErrorResult } from "../../mcp-bridge/tools/mcp-tool-result.ts";
import type { ExternalToolBridge, ExternalToolResult } from "../runtime/external-runtime-adapter.ts";
import type { ExternalAgentFacade } from "./external-agent-facade.ts";
import type { ScopedMcpSessionRegistry, ToolRunRefs } from "./scoped-mcp-session-registry.ts";

export interface RunToolBridgeParts {
  readonly facade: Pick<ExternalAgentFacade, "listTools" | "callTool">;
  readonly sessions: ScopedMcpSessionRegistry;
  readonly refs: ToolRunRefs;
  /** How the user knows the program, for questions whether it may do something. */
  readonly callerName?: string;
  /** The last number that a source has had in the conversation before. */
  readonly lastSourceNumber?: number;
  /** Told before a tool changes something. */
  readonly noteChange?: (actionName: string) => Promise<void>;
}

export interface RunToolBridge extends ExternalToolBridge {
  readonly token: string;
}

/** Gives one run the vault's tools, until it ends. */
export function createRunToolBridge({
  facade,
  sessions,
  refs,
  callerName,
  lastSourceNumber,
  noteChange,
}: RunToolBridgeParts): RunToolBridge {
  const { token, executionContext, signal: abortSignal } = sessions.create(refs);
  const { executionId, threadId } = refs;
  const sourceNumbers = new SourceNumbers(lastSourceNumber);
  return {
    token,
    listTools: () => facade.listTools(executionContext),
    async callTool(name, args) {
      const refusal = toErrorResult(`Tool '${name}' can't be called any more: this run has ended.`);
      if (!sessions.validate(token, refs)) return refusal;
      const endCall = sessions.beginCall(token);
      try {
        const result = await facade.callTool(name, args, executionContext, {
          abortSignal,
          callerName,
          answer: { executionId, threadId, ...(noteChange && { noteChange }) },
        });
        // What the run had asked the user was withdrawn with it, and nobody has denied anything.
        if (result.isError && abortSignal.aborted) return refusal;
        return continueSourceNumbers(result, sourceNumbers);
      } finally {
        endCall();
      }
    },
    expire: (reason) => sessions.expire(token, reason),
  };
}

/** Every search counts its sources from 1, but an answer cites those of the whole run. */
function continueSourceNumbers(result: ExternalToolResult, numbers: SourceNumbers): ExternalToolResult {
  const { content, structuredContent, privateMeta } = result;
  const [first, ...others] = content;
  if (!first || !privateMeta) return result;
  const visible = { text: first.text, ...(structuredContent && { structuredContent }) };
  const continued = numbers.continueIn({ modelVisible: visible, privateMeta });
  const { text, ...structured } = continued.modelVisible as typeof visible;
  return {
    ...result,
    ...structured,
    content: [{ ...first, text }, ...others],
    ...(continued.privateMeta && { privateMeta: continued.privateMeta }),
  };
}

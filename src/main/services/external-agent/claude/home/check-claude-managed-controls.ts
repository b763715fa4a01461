/*
 * Turns the managed options and the stripping of the environment into named yes-or-no checks for
 * the preflight. It asks the same builders that launches use, so a change there shows up here.
 */
import type { ControlChecks } from "../../launch/managed-runtime-preflight.ts";
import {
  buildClaudeManagedOptions,
  CLAUDE_API_AUTH_VARIABLES,
  stripClaudeApiAuthEnv,
} from "./claude-managed-query.ts";

/** Whether what the program is told keeps it to the vault's tools, and to the subscription. */
export function checkClaudeManagedControls(): ControlChecks {
  const { disallowedTools, permissionMode, strictMcpConfig, persistSession } = buildClaudeManagedOptions();
  const isDenied = (tool: string) => disallowedTools.includes(tool);
  // Gives each listed variable a dummy value. The check at the end holds only if stripping leaves
  // nothing, so a single surviving name makes it false.
  const allKeys = Object.fromEntries(CLAUDE_API_AUTH_VARIABLES.map((name) => [name, "inherited"]));
  return {
    "claude.denies.bash": isDenied("Bash"),
    "claude.denies.read": isDenied("Read"),
    "claude.denies.write": isDenied("Write"),
    "claude.denies.web_search": isDenied("WebSearch"),
    "claude.denies.agent": isDenied("Agent"),
    "claude.denies.task": isDenied("Task"),
    "claude.permission_mode_dont_ask": permissionMode === "dontAsk",
    "claude.strict_mcp_config": strictMcpConfig,
    "claude.persist_session_disabled": !persistSession,
    "claude.env.api_auth_keys_stripped": Object.keys(stripClaudeApiAuthEnv(allKeys)).length === 0,
  };
}

/*
 * Puts a failed action into the error answer that the caller reads. The error's type picks the
 * wording, and the surface decides whether a refusal gives its reason. The finished sentence is
 * escaped as a whole, so the tool name goes through the escaping as well.
 */
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionError } from "../../action-registry/action-result.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import { type McpToolResult, toErrorResult } from "./mcp-tool-result.ts";

/** Why something was refused is nobody's business outside. */
const DENIED = "This call was denied. Don't repeat it unless the user asks for it.";

export function mapActionErrorToMcpResult(
  error: ActionError,
  name: string,
  surface: ActionSurface,
): McpToolResult {
  // Errors quote names and texts from the vault.
  return toErrorResult(escapeVaultTexts(explain(error, name, surface)));
}

function explain(error: ActionError, name: string, surface: ActionSurface): string {
  const { message } = error;
  switch (error.type) {
    case "not-found":
      return `Tool not found: ${name}`;
    // To a program these three read the same, so it can't tell a missing permission from a user's
    // no or from a question that ran out of time.
    case "permission-denied":
    case "hitl-rejected":
    case "hitl-timeout":
      return surface === "mcp" ? DENIED : `Tool '${name}' error: ${message}`;
    case "too-many-questions":
      return message;
    case "validation":
    case "output-validation":
    case "max-depth-exceeded":
    case "vault-required":
      return `Tool '${name}' error: ${message}`;
    case "execution":
      // The cause says more than the message, so it comes first. An empty text from it falls back
      // to the message.
      return `Tool '${name}' execution failed: ${(error.cause && messageOf(error.cause)) || message}`;
    default:
      return `Tool '${name}' failed: ${message}`;
  }
}

/*
 * Writes the function tools as declarations, one per line, and closes with a sentence that puts
 * the tool choice into words. buildGemmaPrompt adds the block to the system turn.
 */
import type { ModelCallOptions } from "../language-model.ts";
import { breakMarkers, quoteText } from "./gemma-markup.ts";

/** Tells the model which tools it has and what is expected of it. Empty when it has none. */
export function formatGemmaToolDeclarations(
  tools: ModelCallOptions["tools"],
  toolChoice: ModelCallOptions["toolChoice"],
): string {
  const declarations = (tools ?? []).flatMap((tool) => {
    // Other kinds of tools are left out. If none remains, the instruction goes too, since it would
    // speak of tools the model can't see.
    if (tool.type !== "function") return [];
    const description = tool.description ? `description:${quoteText(tool.description)},` : "";
    const parameters = `parameters:${breakMarkers(JSON.stringify(tool.inputSchema))}`;
    return `<|tool>declaration:${tool.name}{${description}${parameters}}<tool|>`;
  });
  return declarations.length > 0 ? [...declarations, instruct(toolChoice)].join("\n") : "";
}

function instruct(toolChoice: ModelCallOptions["toolChoice"]): string {
  switch (toolChoice?.type) {
    case "required":
      return "You must call one of the declared tools.";
    case "tool":
      return `You must call ${toolChoice.toolName}.`;
    case "none":
      return "Do not call tools.";
    // Covers "auto" as well as no choice at all.
    default:
      return "Call a tool only when it is necessary to answer.";
  }
}

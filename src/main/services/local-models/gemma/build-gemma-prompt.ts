/*
 * Turns a conversation, its tools and the wanted answer format into one prompt string. System
 * texts from anywhere in the conversation are gathered into a single leading turn, followed there
 * by the request for JSON and the tool block, while the other messages keep their order behind it.
 * Message text goes through breakMarkers or quoteText before it is set between markers. The last
 * turn is left open for the model to continue.
 */
import { isRecord } from "../../../../../shared/values.ts";
import type { ModelCallOptions } from "../language-model.ts";
import { formatGemmaToolDeclarations } from "./format-gemma-tool-declarations.ts";
import { breakMarkers, quoteText } from "./gemma-markup.ts";

type Message = ModelCallOptions["prompt"][number];
type MessageOf<Role> = Extract<Message, { role: Role }>;
type AssistantPart = MessageOf<"assistant">["content"][number];
type ToolResult = Extract<MessageOf<"tool">["content"][number], { type: "tool-result" }>;

/** Writes a conversation as the model knows it, up to where its own turn begins. */
export function buildGemmaPrompt(
  prompt: ModelCallOptions["prompt"],
  tools: ModelCallOptions["tools"],
  toolChoice: ModelCallOptions["toolChoice"],
  responseFormat?: ModelCallOptions["responseFormat"],
): string {
  const systemTexts = prompt.flatMap((message) =>
    message.role === "system" ? breakMarkers(message.content) : [],
  );
  if (responseFormat?.type === "json") systemTexts.push(askForJson(responseFormat.schema));
  const toolBlock = formatGemmaToolDeclarations(tools, toolChoice);
  if (toolBlock) systemTexts.push(toolBlock);
  return [
    "<bos>",
    ...(systemTexts.length > 0 ? [writeTurn("system", systemTexts.join("\n\n"))] : []),
    ...prompt.flatMap((message) => (message.role === "system" ? [] : writeMessage(message))),
    "<|turn>model\n",
  ].join("\n");
}

function askForJson(schema: unknown): string {
  const request = "Answer with one JSON object and nothing else.";
  return schema ? `${request} It must fit this schema: ${breakMarkers(JSON.stringify(schema))}` : request;
}

function writeTurn(speaker: "system" | "user" | "model", text: string): string {
  return `<|turn>${speaker}\n${text}<turn|>`;
}

function writeMessage(message: Exclude<Message, { role: "system" }>): string {
  switch (message.role) {
    case "user":
      return writeTurn("user", breakMarkers(readUserText(message.content)));
    case "assistant":
      return writeTurn("model", writeAssistantParts(message.content));
    case "tool":
      // Results share one user turn, one per line. Parts of another type are dropped.
      return writeTurn(
        "user",
        message.content.flatMap((part) => (part.type === "tool-result" ? writeResult(part) : [])).join("\n"),
      );
  }
}

function readUserText(content: MessageOf<"user">["content"] | string): string {
  if (!Array.isArray(content)) return `${content}`;
  const texts = content.map((part) => {
    if (part.type !== "file") return part.text;
    throw new Error(
      `LOCAL_GEMMA_UNSUPPORTED_INPUT: file input ${part.mediaType} is not enabled for local Gemma yet`,
    );
  });
  // Empty parts must not leave blank lines: "a", "" and "b" become "a" and "b" on two lines.
  return texts.filter(Boolean).join("\n");
}

function writeAssistantParts(parts: readonly AssistantPart[]): string {
  let written = "";
  // Two texts in a row can hold the halves of a marker.
  let openText = "";
  // Text and reasoning pile up until a tool part comes, so breakMarkers sees neighbours as one
  // string: "<|tool_" and "call>" become "<| tool_call>", though neither half would match by
  // itself.
  for (const part of parts) {
    if (part.type === "text" || part.type === "reasoning") openText += part.text;
    else {
      // The gathered text goes out before the tool part, which keeps the order in which the model
      // spoke and called.
      written += breakMarkers(openText) + writeToolPart(part);
      openText = "";
    }
  }
  return written + breakMarkers(openText);
}

function writeToolPart(part: AssistantPart): string {
  if (part.type === "tool-result") return writeResult(part);
  if (part.type !== "tool-call") return "";
  return `<|tool_call>call:${part.toolName}${writeArguments(part.input)}<tool_call|><|tool_response>`;
}

function writeArguments(input: unknown): string {
  // An input that is no record, such as a bare string, is written as empty arguments: call:find{}.
  const entries = isRecord(input) ? Object.entries(input) : [];
  return `{${entries.map(([key, value]) => `${breakMarkers(key)}:${writeValue(value)}`).join(",")}}`;
}

function writeValue(value: unknown): string {
  // Only a text at the top level gets the delimiters; one inside a list or object keeps its JSON
  // quotes, as in tags:["a"]. JSON.stringify answers undefined for undefined, hence the "null".
  return typeof value === "string" ? quoteText(value) : breakMarkers(JSON.stringify(value) ?? "null");
}

function writeResult({ toolName, output }: ToolResult): string {
  return `<|tool_response>${toolName}:${breakMarkers(readOutput(output))}<tool_response|>`;
}

/**
 * Answers raw text; writeResult breaks the markers in it afterwards.
 */
function readOutput(output: ToolResult["output"]): string {
  if (!isRecord(output)) return `${output ?? ""}`;
  switch (output.type) {
    case "text":
    case "error-text":
      return output.value ?? "";
    case "json":
    case "error-json":
      // Without the null, a missing value would make JSON.stringify answer undefined instead of a
      // string.
      return JSON.stringify(output.value ?? null);
    case "execution-denied":
      return `Execution denied: ${output.reason ?? ""}`;
    default:
      return JSON.stringify(output);
  }
}

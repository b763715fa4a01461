/*
 * Turns sections between tool call tags into `claudeToolUse` nodes, in place, first in the HTML
 * nodes of a tree and then in its text. Each section's body is read for the tool's name and input,
 * which go into the node's data, while the trimmed body stays as its value. A body in none of the
 * known forms still becomes a node, then without name and parameters.
 */
import type { Node } from "mdast";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import { parseTagAttributes } from "./parse-tag-attributes.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";
import { replaceSections } from "./replace-sections.ts";
import { sectionFinder, type TaggedSection } from "./tagged-sections.ts";

export const TOOL_USE_TAG_NAMES = ["function_calls", "tool_use"] as const;

export interface ClaudeToolUsePassOptions {
  readonly tagNames?: readonly string[];
  readonly parseParameters?: boolean;
}

interface ToolCall {
  toolName?: string | undefined;
  parameters?: PlainRecord | undefined;
}

export interface ClaudeToolUseNode extends Node {
  type: "claudeToolUse";
  value: string;
  children: [];
  data: RenderedNodeData & ToolCall;
}

declare module "mdast" {
  interface RootContentMap {
    claudeToolUse: ClaudeToolUseNode;
  }
}

const findInvocations = sectionFinder(["invoke"]);
const findParameters = sectionFinder(["parameter"]);
const findNames = sectionFinder(["tool_name", "name"]);
const findInputs = sectionFinder(["parameters", "input"]);

/**
 * With `parseParameters` off, the body is read all the same, as the tool's name comes from there;
 * just the parameters are withheld from the node.
 */
export function claudeToolUsePass({
  tagNames = TOOL_USE_TAG_NAMES,
  parseParameters = true,
}: ClaudeToolUsePassOptions = {}): MarkdownPass {
  const findSections = sectionFinder(tagNames);
  const build = (section: TaggedSection) => toToolUseNode(section, parseParameters);
  return (tree) => {
    replaceSections(tree, "html", findSections, build);
    replaceSections(tree, "text", findSections, build);
  };
}

function toToolUseNode({ tagName, body }: TaggedSection, parseParameters: boolean): ClaudeToolUseNode {
  const { toolName, parameters } = parseToolCall(body);
  return {
    type: "claudeToolUse",
    value: body.trim(),
    children: [],
    data: {
      toolName,
      parameters: parseParameters ? parameters : undefined,
      hName: "div",
      hProperties: {
        className: ["claude-tool-use"],
        "data-tool-name": toolName,
        "data-tag": tagName,
        "data-platform": "claude",
      },
    },
  };
}

/** A tool call is written as JSON, as an element that names its tool, or as elements for its name and its input. */
function parseToolCall(body: string): ToolCall {
  const json = parseRecord(body);
  if (json) {
    // `input` goes before `parameters`, which counts when `input` is absent or null. An input that
    // is no record, such as a string, gives no parameters.
    const input = json.input ?? json.parameters;
    return {
      toolName: typeof json.name === "string" ? json.name : undefined,
      parameters: isRecord(input) ? input : undefined,
    };
  }
  // The first invocation alone gives name and parameters; further ones can be read in the node's
  // value only. Parameters without a name share the key "", where the last one wins.
  const [invocation] = findInvocations(body);
  if (invocation) {
    return {
      toolName: parseTagAttributes(invocation.attributes).get("name"),
      parameters: Object.fromEntries(
        findParameters(invocation.body).map((parameter) => [
          parseTagAttributes(parameter.attributes).get("name") ?? "",
          parameter.body,
        ]),
      ),
    };
  }
  // With neither element there, both stay undefined. The input has to be a JSON record here, as
  // its elements are not looked into.
  return { toolName: findNames(body)[0]?.body.trim(), parameters: parseRecord(findInputs(body)[0]?.body) };
}

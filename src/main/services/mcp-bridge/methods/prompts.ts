import { z } from "zod";

interface PromptDefinition {
  readonly name: string;
  readonly description: string;
  readonly arguments: readonly { readonly name: string; readonly required?: boolean }[];
}

export const MCP_PROMPTS: readonly PromptDefinition[] = [
  {
    name: "answer-from-vault",
    description:
      "Search the vault for what it says about a question, and answer from the entries that were found, with their addresses",
    arguments: [{ name: "question", required: true }],
  },
  {
    name: "look-back",
    description: "Tell what the vault holds from a period of time, ordered by topic",
    arguments: [{ name: "period", required: true }, { name: "topic" }],
  },
];

const PromptRequestSchema = z.object({
  name: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
});

/** What a person chose from the client's menu, as a message to the model. */
export async function renderPrompt(params: unknown): Promise<object> {
  const { name, arguments: given } = PromptRequestSchema.parse(params);
  const prompt = MCP_PROMPTS.find((each) => each.name === name);
  if (!prompt) {
    const names = MCP_PROMPTS.map((each) => each.name).join(", ");
    throw new Error(`Unknown prompt: ${name}. Available prompts: ${names}`);
  }
  const missing = prompt.arguments.find((argument) => argument.required && !given[argument.name]);
  if (missing) throw new Error(`Missing required argument: ${missing.name}`);
  const { description } = prompt;
  const text = [
    `Please execute the "${name}" prompt with the following arguments:`,
    "",
    ...Object.entries(given).map(([key, value]) => `- ${key}: ${value}`),
    "",
    `Description: ${description}`,
  ].join("\n");
  return { description, messages: [{ role: "user", content: { type: "text", text } }] };
}

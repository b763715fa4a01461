import type { LocalUtilityRequest, UtilityOutput } from "./utility-request.ts";

export function buildUtilityPrompt({ taskKind, output, instructions, input }: LocalUtilityRequest): string {
  const parts = [
    `Task: ${taskKind}`,
    describeShape(output),
    instructions && `Instructions: ${instructions}`,
    "Input:",
    input.text,
  ];
  return parts.filter(Boolean).join("\n\n");
}

function describeShape(output: UtilityOutput): string {
  switch (output.kind) {
    case "text":
      return "Return plain text only.";
    case "json_object":
      return "Return one JSON object only.";
    case "enum":
      return `Return exactly one label from: ${output.labels.join(", ")}.`;
    case "list":
      return "Return one JSON array only.";
  }
}

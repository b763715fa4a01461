import { z } from "zod";
import type { ActionDefinition } from "../action-definition.ts";

/** An action that answers what it is asked, unless a test says otherwise. */
export function testAction(details: Partial<ActionDefinition> = {}): ActionDefinition {
  const { id = "note.echo" } = details;
  return {
    id,
    name: "Echo",
    description: "Answers what it is asked",
    domain: id.split(".")[0]!,
    inputSchema: z.looseObject({}),
    outputSchema: z.looseObject({}),
    surfaces: ["in-app", "mcp", "cli"],
    execute: async (input) => input,
    ...details,
  };
}

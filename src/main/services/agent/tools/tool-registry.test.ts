/*
 * Fills a registry with two tools, one of them registered twice, and asks it in turn for ids,
 * definitions, capabilities and what a model is told, each time with an id it doesn't know where
 * one can be passed.
 */
import { jsonSchema } from "ai";
import { expect, it } from "vitest";
import { type ToolCapabilities, type ToolDefinition, ToolRegistry } from "./tool-registry.ts";

it("answers about the tools that it knows, and passes over others", () => {
  const registry = new ToolRegistry();
  const capabilities: ToolCapabilities = {
    sideEffectClass: "write",
    idempotent: false,
    requiresApproval: true,
    timeoutMs: 1000,
    concurrencyPolicy: "exclusive",
    compensation: "notes.restore",
    retryPolicy: { maxRetries: 0, backoffMs: 0, backoffMultiplier: 1, retryOn: "none" },
  };
  const inputSchema = jsonSchema({ type: "object", properties: {} });
  const toolOf = (id: string, description: string): ToolDefinition => ({
    ...capabilities,
    id,
    description,
    inputSchema,
    execute: async () => ({}),
  });
  // The second `notes.archive` replaces the first in the map but keeps its place, so two ids
  // remain, in the order of their first registration.
  for (const id of ["notes.archive", "notes.delete", "notes.archive"])
    registry.register(toolOf(id, `Does ${id}`));
  expect(registry.getIds()).toEqual(["notes.archive", "notes.delete"]);
  expect(Object.keys(registry.resolve(["notes.delete", "mail.send"]))).toEqual(["notes.delete"]);
  expect(registry.getCapabilities("notes.delete")).toEqual(capabilities);
  expect(registry.getCapabilities("mail.send")).toBeUndefined();
  // `execute` and the capabilities must be missing here, since toEqual reports a defined field too
  // many.
  expect(registry.toModelTools(["notes.archive", "mail.send"])).toEqual({
    "notes.archive": { description: "Does notes.archive", inputSchema },
  });
});

/*
 * Checks that the factory's tools run only after the policies agree, and that a definition it
 * cannot serve is refused with a message that fits its kind.
 */
import { expect, it, vi } from "vitest";
import { ToolFactory } from "./tool-factory.ts";

it("A tool runs only when the policies let it", async () => {
  const execute = vi.fn(async () => "done");
  const evaluate = vi.fn();
  const factory = new ToolFactory(
    { evaluate },
    { notes: async () => ({ id: "notes", description: "", inputSchema: {}, execute }) },
  );
  const tool = await factory.create("notes");
  // A Map is enough of a request context, as only its get is called.
  const requestContext = new Map<string, unknown>([["agentId", "mira"]]);
  evaluate.mockResolvedValueOnce({ allowed: false, reason: "too often" });
  await expect(tool.execute(undefined, { executionId: "run-1", requestContext })).rejects.toThrow(
    "[Security Policy Violation] Tool execution blocked: too often",
  );
  expect(execute).not.toHaveBeenCalled();
  const caller = expect.objectContaining({ executionId: "run-1", agentId: "mira" });
  // The undefined input reaches the policies as an empty object.
  expect(evaluate).toHaveBeenCalledWith("notes", {}, caller);
  evaluate.mockResolvedValueOnce({ allowed: true });
  expect(await tool.execute({ text: "a" })).toBe("done");
});

it.each([
  ["notes", "Tool not found: notes"],
  [{ type: "system", id: "notes" }, "System tool not found: notes"],
  [{ type: "remote", id: "notes" }, "Tool type not supported: remote"],
])("There is no tool for %j", async (definition, message) => {
  // The errors are thrown synchronously inside the factory, yet arrive as rejections because
  // create is async.
  await expect(new ToolFactory().create(definition)).rejects.toThrow(message);
});

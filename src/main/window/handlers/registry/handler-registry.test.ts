import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { z } from "zod";
import { HandlersDesktop } from "../testing/handlers-desktop.ts";
import { getHandlerRegistry } from "./get-handler-registry.ts";
import { HandlerRegistry } from "./handler-registry.ts";

let desktop: HandlersDesktop;

beforeEach(() => {
  desktop = new HandlersDesktop();
});
afterEach(() => desktop.shutdown());

it("reports every outcome of a handler", async () => {
  const registry = new HandlerRegistry();
  registry.register({
    name: "double",
    schema: z.coerce.number(),
    returnSchema: z.number().max(10),
    handler: (value) => {
      if (value < 0) throw "too small";
      return value * 2;
    },
  });
  const outcome = async (name: string, payload: unknown) => {
    const result = await registry.invoke(name, payload, "test");
    expect(result.execution).toMatchObject({ source: "test", durationMs: expect.any(Number) });
    return result.success ? result.data : result.errorInfo;
  };
  expect(await outcome("double", "4")).toBe(8);
  expect(await outcome("triple", 1)).toMatchObject({ type: "not-found", availableHandlers: ["double"] });
  expect(await outcome("double", "x")).toMatchObject({
    type: "validation",
    validationErrors: [{ path: [] }],
  });
  expect(await outcome("double", 7)).toMatchObject({ type: "return-validation", returnedValue: 14 });
  expect(await outcome("double", -1)).toMatchObject({
    type: "execution",
    message: "Handler execution failed: too small",
  });
});

it("cleans up temporary databases and passes over what can't be deleted", async () => {
  const clean = () => getHandlerRegistry().invoke("cleanupTempDatabases", undefined, "test");
  expect(await clean()).toMatchObject({ success: true, data: [] });
  const folder = join(desktop.userData, "config/database/temp");
  mkdirSync(join(folder, "a-folder"), { recursive: true });
  for (const name of ["a.db", "b.db"]) writeFileSync(join(folder, name), "");
  expect(await clean()).toMatchObject({ success: true, data: ["a.db", "b.db"] });
});

it("shows toasts in the main window", async () => {
  const show = () => getHandlerRegistry().invoke("showToast", { title: "Import", message: "done" }, "test");
  expect(await show()).toMatchObject({ success: true, data: { type: "info", message: "Import: done" } });
  const payload = { id: expect.any(String), type: "info", message: "Import: done", duration: 4_000 };
  expect(desktop.window.page.sent).toEqual([{ channel: "toast", payload }]);
  globalThis.mainWindowGlobal = undefined;
  expect(await show()).toMatchObject({ success: false, errorInfo: { type: "execution" } });
});

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { FileAccessInterface } from "../access/file-access-interface.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { QuotaTracker } from "../quota/quota-tracker.ts";
import { VFS } from "../registry/vfs.ts";
import type { FileSystemServices } from "./context-file-access.ts";
import { FileSystemAPI } from "./file-system-api.ts";

OTelLoggerFactory.setLogLevel("error");

it("files get addresses for windows within the actor's rights", async () => {
  const folder = tempFolder();
  writeFileSync(join(folder, "C# notes.png"), "");
  const vfs = new VFS();
  vfs.registerProvider("app", new AppStorageAdapter(folder));
  const eventBus = { publish: vi.fn() };
  const quotaTracker = new QuotaTracker();
  const recordRead = vi.spyOn(quotaTracker, "recordRead");
  const fai = new FileAccessInterface(vfs, { publish: () => {} });
  const services = { vfs, fai, eventBus, quotaTracker } as Partial<FileSystemServices> as FileSystemServices;
  const files = new FileSystemAPI(userContext("vault-1"), services);

  const address = `kestrune://local/${folder}/C%23%20notes.png`;
  expect(await files.toWindowUrl("app://C# notes.png")).toBe(address);
  expect(recordRead).toHaveBeenCalledOnce();
  expect(eventBus.publish).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ data: expect.objectContaining({ operation: "resolvePhysicalPath" }) }),
  );
  expect(await files.validateForWindow("app://C# notes.png")).toEqual({ validPath: true, fullPath: address });
  for (const path of ["app://missing.png", "app://../a.png", "system:///etc/hosts"]) {
    expect(await files.validateForWindow(path)).toEqual({ validPath: false, fullPath: "" });
  }
  await expect(files.toWindowUrl("system:///etc/hosts")).rejects.toMatchObject({ code: "PERMISSION_DENIED" });
});

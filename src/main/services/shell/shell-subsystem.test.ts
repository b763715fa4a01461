import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import {
  PROGRAM_SHOWN_IN_FOLDER,
  ShellEventType,
  ShellIpcChannel,
} from "../../../../shared/channels/shell.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { VaultRecord as StoredVault } from "../../database/vault/vault-database-sqlite.ts";
import { initializeFileSystem } from "../../filesystem/infrastructure/initialize-file-system.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { testInvocation } from "../action-registry/testing/test-invocation.ts";
import type { DatastoreKey } from "../datastore/datastore-queries.ts";
import { bindServices } from "../testing/bind-services.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { ShellSubsystem } from "./shell-subsystem.ts";
import type { ShellTarget } from "./shell-target.ts";

vi.mock("./open-with-os-command.ts", () => ({
  openWithOsCommand: () => Promise.reject(new Error("no such command")),
}));

vi.mock("../agent/workspace/locate-agent-workspaces.ts", () => ({
  locateAgentWorkspaces: () => join(vaultPath, "agents"),
}));

OTelLoggerFactory.setLogLevel("error");

const VAULT = "vault-1";
const openPath = vi.fn<(path: string) => Promise<string>>();
const openExternal = vi.fn<(url: string) => Promise<void>>();
const showInFolder = vi.fn<(path: string) => void>();
const vaultPaths = new Map<string, string>();

let started: Awaited<ReturnType<typeof start>>;
let events: (typeof started)["events"];
let actions: ActionRegistry;
let vaultPath: string;

beforeEach(async () => {
  vaultPath = tempFolder();
  vaultPaths.set(VAULT, vaultPath);
  openPath.mockReset().mockResolvedValue("");
  openExternal.mockReset().mockResolvedValue();
  showInFolder.mockReset();
  actions = new ActionRegistry();
  started = await start();
  events = started.events;
});

function start() {
  const getVault = async (id: string) =>
    ({ id, name: `Name of ${id}`, path: vaultPaths.get(id) }) as StoredVault;
  const appEnv = { getPath: () => vaultPath };
  const { vaultService } = initializeFileSystem(new CentralEventBus(), { appEnv }, { getVault } as never);
  return startSubsystem(
    (eventBus) => new ShellSubsystem(eventBus),
    {
      ContextInfra: { contextService: { getActiveUserContext: async () => contextOf(vaultPath) } },
      VaultSubsystem: { getVaultService: () => vaultService },
      ActionRegistry: actions,
    },
    { openers: { openPath, openExternal, showInFolder } },
  );
}

function contextOf(path: string) {
  const context = userContext(VAULT);
  return context.withEnvironment({ vaults: context.vaults.map((vault) => ({ ...vault, path })) });
}

/** Something in the vault's folder that can be opened. */
function put(path: string): string {
  const whole = join(vaultPath, path);
  mkdirSync(whole, { recursive: true });
  return whole;
}

const CONTENT = "900 euros";

function store(name: string): string {
  const path = join(put("datastores/one/events/1/resources"), name);
  writeFileSync(path, CONTENT);
  return path;
}

const findCopy = (name: string): string | undefined =>
  globSync(join(vaultPath, ".kestrune/opened/*", name))[0];

const ask = (channel: string, request: object) => started.ask(channel, request);
const open = (target: ShellTarget) => ask(ShellIpcChannel.OPEN_FILE, { target });

describe("requests of the window", () => {
  it.each([
    [undefined, "datastores/one"],
    ["events/1/a.pdf", "datastores/one/events/1/a.pdf"],
    ["datastores/two/a.pdf", "datastores/two/a.pdf"],
  ])("open the place %s in a datastore", async (resourcePath, expected) => {
    const target = { type: "virtual", vaultId: VAULT, datastoreGuid: "one", resourcePath } as const;
    put(expected);
    expect(await open(target)).toMatchObject({ success: true, method: "desktop-shell" });
    expect(openPath).toHaveBeenCalledExactlyOnceWith(join(vaultPath, expected));
    const path = `vault://${VAULT}/${expected}`;
    expect(events).toContainEqual([ShellEventType.FILE_OPENED, expect.objectContaining({ path })]);
  });

  it.each<[ShellTarget, string]>([
    [{ type: "physical", path: "notes/a" }, "Path must be absolute"],
    [{ type: "physical", path: "/notes\\..\\..\\a" }, "Path traversal not allowed"],
    [{ type: "virtual", datastoreGuid: "one" }, "virtual target reached resolver without resolved vaultId"],
    [{ type: "virtual", vaultId: "../a", datastoreGuid: "one" }, "Invalid vault ID format: ../a"],
    [{ type: "virtual", vaultId: "vault-2", datastoreGuid: "one" }, "No permission to read"],
  ])("open nothing for %o", async (target, message) => {
    await expect(open(target)).rejects.toThrow(message);
    expect(openPath).not.toHaveBeenCalled();
  });

  it("open a stored attachment where it lies now", async () => {
    const target = {
      type: "resource",
      vaultId: VAULT,
      datastoreGuid: "one",
      resourceUri: "res://ab.pdf",
    } as const;
    const error = "DatastoreSubsystem not available for resource open: res://ab.pdf";
    expect(await open(target)).toMatchObject({ success: false, error });

    const stored = store("ab.pdf");
    const resolve = vi.fn().mockResolvedValueOnce({ absolutePath: stored }).mockResolvedValueOnce(null);
    const ensureResourceIndexForDatastore = vi.fn().mockResolvedValue(undefined);
    const getResourceResolver = () => ({ resolve });
    bindServices({ DatastoreSubsystem: { ensureResourceIndexForDatastore, getResourceResolver } });
    expect(await open({ ...target, name: "Offer.pdf" })).toMatchObject({ success: true });
    const datastoreDir = join(vaultPath, "datastores", "one");
    expect(resolve).toHaveBeenCalledWith({ datastoreDir, datastoreGuid: "one", filename: "ab.pdf" });
    expect(openPath).toHaveBeenCalledExactlyOnceWith(findCopy("Offer.pdf"));
    expect(await open(target)).toMatchObject({
      success: false,
      error: "Resource not found: res://ab.pdf in datastore one",
    });

    ensureResourceIndexForDatastore.mockRejectedValue(new Error("The journal contradicts the files"));
    await expect(open(target)).rejects.toThrow("The journal contradicts the files");
  });

  it.each([ShellIpcChannel.OPEN_FILE, ShellIpcChannel.OPEN_FOLDER, ShellIpcChannel.REVEAL])(
    "give other programs a write-protected copy of what the vault stores: %s",
    async (channel) => {
      const path = store("ab.pdf");
      const place = { vaultId: VAULT, datastoreGuid: "one", resourcePath: "events/1/resources/ab.pdf" };
      const name = "Offer.pdf";
      await ask(channel, { target: { type: "virtual", ...place, name } });
      await ask(channel, { target: { type: "physical", path, name } });
      const copy = findCopy(name)!;
      expect([...openPath.mock.calls, ...showInFolder.mock.calls]).toEqual([[copy], [copy]]);
      expect(readFileSync(copy, "utf8")).toBe(CONTENT);
      expect(statSync(copy).mode & 0o222).toBe(0);
    },
  );

  it("tell what the system refuses", async () => {
    openPath.mockResolvedValue("no program");
    const target = { type: "physical", path: vaultPath } as const;
    expect(await ask(ShellIpcChannel.OPEN_FOLDER, { target })).toMatchObject({
      success: false,
      error: "no such command",
    });
    expect(events).toContainEqual([
      ShellEventType.OPEN_FAILED,
      { error: "no such command", timestamp: expect.any(Number) },
    ]);
  });

  it.each([
    ["plan.md", true],
    ["Report.PDF", true],
    ["water.sh", false],
    ["Plan.desktop", false],
    ["report.html", false],
    ["plan.pdf.exe", false],
    ["run", false],
  ])("open of what an agent wrote only documents: %s", async (name, isOpened) => {
    const path = join(vaultPath, "agents", name);
    mkdirSync(dirname(path));
    writeFileSync(path, "");
    expect(await open({ type: "physical", path })).toMatchObject({ success: true });
    expect(openPath.mock.calls).toEqual(isOpened ? [[path]] : []);
    expect(showInFolder.mock.calls).toEqual(isOpened ? [] : [[path]]);
  });

  it.each([
    ["invoice.pdf.exe", false],
    ["Setup.MSI", false],
    ["shortcut.lnk.", false],
    ["Tools.app/", false],
    ["script.py", false],
    ["Plan.desktop", false],
    ["run.bat", false],
    ["installer.x86_64", false, "\x7fELF\x02"],
    ["installer.bin", false, "#!/bin/sh"],
    ["LICENSE.bin", true, "Permission is granted"],
    ["house.dwg", true, "AC1032"],
    ["report.html", true],
    ["invoice.exe.pdf", true],
    ["three.js/", true],
    ["notes", true],
  ])("start no program that was imported: %s", async (name, isOpened, content = "") => {
    const path = join(vaultPath, name.replace("/", ""));
    if (name.endsWith("/")) mkdirSync(path);
    else writeFileSync(path, content);
    const method = isOpened ? "desktop-shell" : PROGRAM_SHOWN_IN_FOLDER;
    expect(await open({ type: "physical", path })).toMatchObject({ success: true, method });
    expect(openPath.mock.calls).toEqual(isOpened ? [[path]] : []);
    expect(showInFolder.mock.calls).toEqual(isOpened ? [] : [[path]]);
  });

  it("show only what exists, and try no program for anything else", async () => {
    const path = join(vaultPath, "a");
    const reveal = (target: ShellTarget) => ask(ShellIpcChannel.REVEAL, { target });
    for (const channel of [ShellIpcChannel.OPEN_FILE, ShellIpcChannel.OPEN_FOLDER, ShellIpcChannel.REVEAL]) {
      expect(await ask(channel, { target: { type: "physical", path } })).toMatchObject({
        success: false,
        error: `“a” is not there any more. It was at ${path}.`,
      });
    }
    expect(openPath).not.toHaveBeenCalled();
    writeFileSync(path, "");
    expect(await reveal({ type: "physical", path })).toMatchObject({ success: true });
    expect(showInFolder).toHaveBeenCalledExactlyOnceWith(path);

    expect(await reveal({ type: "virtual", datastoreGuid: "one" })).toMatchObject({ success: false });
    expect(events).toContainEqual([
      ShellEventType.OPEN_FAILED,
      expect.objectContaining({ path: "vault://unknown/datastores/one" }),
    ]);
  });

  it("open addresses of the web and of mail only", async () => {
    const openUrl = (url: string) => ask(ShellIpcChannel.OPEN_URL, { url });
    for (const url of ["file:///etc/passwd", "javascript:alert(1)", "smb://host/a", "no address"]) {
      expect(await openUrl(url)).toMatchObject({ success: false });
    }
    expect(openExternal).not.toHaveBeenCalled();
    expect(await openUrl("https://example.org/?a=b")).toMatchObject({ success: true });
    expect(openExternal).toHaveBeenCalledExactlyOnceWith("https://example.org/?a=b");
  });

  it("open a document of a note program for a person, but not for an agent", async () => {
    const url = "x-devonthink-item://4B2C-Aa";
    expect(await ask(ShellIpcChannel.OPEN_URL, { url })).toMatchObject({ success: true });
    expect(openExternal).toHaveBeenCalledExactlyOnceWith(url);
    const { inputSchema } = actions.get("shell.openUrl")!;
    expect(inputSchema.safeParse({ url }).success).toBe(false);
    expect(inputSchema.safeParse({ url: "https://example.org" }).success).toBe(true);
  });
});

describe("shell.openFile", () => {
  const virtual = (vaultId?: string): ShellTarget => ({ type: "virtual", vaultId, datastoreGuid: "one" });
  const callerIn = (activeVaultId: string | undefined, surface?: "mcp"): ActionInvocationContext => {
    const ctx = agentContext("trusted", VAULT, "vault-3");
    ctx.updatePath("environment", "activeVaultId", activeVaultId);
    return testInvocation(ctx, { surface });
  };
  const action = () => actions.get("shell.openFile")!;
  const openToAi = new Set<DatastoreKey["value"]>();

  beforeEach(() => {
    openToAi.clear();
    openToAi.add("one");
    const findDatastoreOpenToAi = async (_vaultId: string, { value }: DatastoreKey) =>
      openToAi.has(value) ? 1 : null;
    bindServices({ DatastoreSubsystem: { service: { findDatastoreOpenToAi } } });
  });

  it("opens a target without a vault in the active one", async () => {
    put("datastores/one");
    await action().execute({ target: virtual() }, callerIn(VAULT));
    expect(openPath).toHaveBeenCalledExactlyOnceWith(join(vaultPath, "datastores", "one"));
  });

  it.each([
    [virtual("vault-2"), VAULT, "cross-vault-denied", "target.vaultId 'vault-2' is not in allowedVaults"],
    [virtual(), "vault-2", "cross-vault-denied", "active vault 'vault-2' is not in allowedVaults"],
    [virtual(), undefined, "no-vault-context", "no active vault context to inject"],
  ])("keeps its caller out of other vaults: %o", async (target, activeVaultId, code, message) => {
    await expect(action().execute({ target }, callerIn(activeVaultId))).rejects.toMatchObject({
      code,
      message: expect.stringContaining(message),
    });
    const refusal = action().execute({ target }, callerIn(activeVaultId, "mcp"));
    await expect(refusal).rejects.toMatchObject({
      code,
      message: expect.not.stringMatching(/vault-|active/),
    });
    expect(openPath).not.toHaveBeenCalled();
  });

  it("opens nothing of a datastore that the user keeps away from the AI", async () => {
    const caller = callerIn(VAULT);
    const inVault = (resourcePath: string): ShellTarget => ({
      type: "virtual",
      datastoreGuid: "one",
      resourcePath,
    });
    const targets: ShellTarget[] = [
      { type: "virtual", datastoreGuid: "diary" },
      { type: "resource", datastoreGuid: "diary", resourceUri: "res://ab.pdf" },
      { type: "physical", path: join(caller.ctx.vaults[0]!.path, "datastores", "diary", "a.pdf") },
      inVault("../diary/a.pdf"),
      inVault("datastores/diary/a.pdf"),
    ];
    for (const target of targets) {
      await expect(action().execute({ target }, caller)).rejects.toMatchObject({
        code: "datastore-not-found",
      });
    }
    expect(openPath).not.toHaveBeenCalled();
    put("datastores/diary");
    await action().execute({ target: targets[0] }, testInvocation(userContext(VAULT)));
    expect(openPath).toHaveBeenCalledOnce();
  });

  it("tells the user which vault a target lies in, and that it is another one", async () => {
    const describeOpening = async (target: ShellTarget, activeVaultId?: string) =>
      (await action().buildApprovalPayload?.({ target }, callerIn(activeVaultId)))?.inputSummary?.[1]?.value;
    expect(await describeOpening(virtual(), VAULT)).toBe(`Name of ${VAULT} (${VAULT})`);
    expect(await describeOpening(virtual("vault-3"), VAULT)).toBe(
      `Name of vault-3 (vault-3) — switching from Name of ${VAULT} (${VAULT})`,
    );
    expect(await describeOpening(virtual())).toBe("(unresolved — execution will fail)");
  });

  it("is gone after the shutdown", async () => {
    const listIds = () => actions.discover({ domain: "shell" }).map(({ id }) => id);
    expect(listIds()).toEqual(["shell.openFile", "shell.openUrl"]);
    await started.subsystem.shutdown();
    expect(listIds()).toEqual([]);
  });
});

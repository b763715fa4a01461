/*
 * Tests the protocol step together with the actual file and link handlers, on folders created in a
 * temporary place. Each test gets a new step, a shell that offers little more than two folder
 * paths, and a container whose file system service names one vault. Shell and container are shared
 * by the whole process, so both are reset afterwards. Requests go straight to dispatch; only the
 * last test registers a scheme.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { buildLocalFileUrl } from "../../filesystem/paths/local-file-url.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { createLinkHandler } from "./create-link-handler.ts";
import { createLocalFileHandler } from "./create-local-file-handler.ts";
import { ProtocolBootstrapStep } from "./protocol-bootstrap-step.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const handleProtocolRequest = vi.fn(async (_url: string) => {});

let folder: string;
let step: ProtocolBootstrapStep;

beforeEach(() => {
  handleProtocolRequest.mockClear();
  folder = tempFolder();
  // The name vault-2 begins like vault but is not among the vault paths, so a check that merely
  // compared the start of the text would let it pass. The file name holds a space, a # and a ?,
  // which have a meaning of their own in an address unless encoded.
  for (const name of ["app", "data", "vault", "vault-2"]) {
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, "C# notes?.png"), "");
  }
  const getPath = () => join(folder, "data");
  providePlatformShell({
    application: { getAppPath: () => join(folder, "app"), getPath },
  } as unknown as Shell);
  const vaultService = { db: { getVaultPaths: async () => [join(folder, "vault")] } };
  DIContainer.getInstance().bind(ServiceTokens.FileSystemInfra, { vaultService } as never, {
    type: "singleton",
  });

  const followLink = createLinkHandler({ handleProtocolRequest } as never);
  const handlers = new Map([
    ["local", createLocalFileHandler()],
    ["vault", followLink],
    ["search", followLink],
  ]);
  step = new ProtocolBootstrapStep("kestrune", handlers, logger, { handle: vi.fn(), isHandled: () => true });
});
afterEach(() => {
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
});

const ask = (url: string) => step.dispatch({ url, headers: {} });

describe("files", () => {
  it.each(["app", "data", "vault"])("are served from the folder %s and below", async (name) => {
    const path = join(folder, name, "C# notes?.png");
    const answer = { status: 200, body: { path } };
    // The query and fragment added here must not end up in the path, while the encoded # and ? of
    // the file name must come back.
    expect(await ask(`${buildLocalFileUrl("kestrune", path)}?size=2#top`)).toEqual(answer);
  });

  it("are missing when they lie elsewhere, whatever the address looks like", async () => {
    symlinkSync(join(folder, "vault-2"), join(folder, "vault/link"));
    // These leave the vault by dots, plain or encoded, or by a link, or name a folder that isn't
    // there. The link lies inside the vault as written and is found out only when it is resolved.
    for (const path of [
      "vault-2",
      "vault/../vault-2",
      "vault/%2e%2e%2fvault-2",
      "vault/link",
      "vault/none",
    ]) {
      await expect(ask(`kestrune://local/${folder}/${path}/C%23%20notes%3F.png`), path).rejects.toThrow(
        'registerAppUri > "local" > File does not exist: "/',
      );
    }
    await expect(ask("kestrune://local/package.json")).rejects.toThrow("File does not exist");
  });
});

it("follows links and refuses addresses of unknown types", async () => {
  for (const link of ["kestrune://vault/vault-1/block/7", "kestrune://search?q=a/b"]) {
    expect(await ask(link)).toEqual({ status: 204 });
    expect(handleProtocolRequest).toHaveBeenLastCalledWith(link);
  }
  // Plain objects inherit a property of this name; the Map of handlers has no such key.
  await expect(ask("kestrune://constructor/x")).rejects.toThrow(
    'Unknown uriType "constructor" for scheme "kestrune"',
  );
});

it("fails when the desktop does not take the handler", async () => {
  // Accepts the call without complaint but then denies handling the scheme, which must make run
  // reject.
  const refusing = { handle: vi.fn(), isHandled: () => false };
  const refused = new ProtocolBootstrapStep("kestrune", new Map(), logger, refusing);
  await expect(refused.run()).rejects.toThrow("kestrune protocol is not handled");
});

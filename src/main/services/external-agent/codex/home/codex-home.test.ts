/*
 * Covers what happens around the Codex program before a turn: finding the executable, preparing a
 * home, telling the runtime's state, listing models and checking the managed settings. The tests
 * use temporary folders and a program put there by installCodex, so they touch neither the real
 * home nor a real sign-in. Executable lookup runs against a made-up list of files instead.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createDefaultInstances } from "../../instances/default-provider-instances.ts";
import { reportControls } from "../../launch/managed-runtime-preflight.ts";
import { installCodex } from "../testing/install-codex.ts";
import { checkCodexManagedControls } from "./check-codex-managed-controls.ts";
import { buildAgentSettings } from "./codex-managed-config.ts";
import { listCodexModels, normalizeCodexModelList } from "./list-codex-models.ts";
import { prepareCodexRuntimeHome } from "./prepare-codex-runtime-home.ts";
import { probeCodexRuntime } from "./probe-codex-runtime.ts";
import { resolveCodexExecutable } from "./resolve-codex-executable.ts";

/**
 * The base instance, over which the cases spread their changes.
 */
const CODEX = createDefaultInstances()[0]!;

// Each row has the platform, the configured path, the files that exist, and the path and source
// expected. The row with ~/tools/codex shows that a configured path is kept even when missing, and
// not replaced by the codex on the PATH.
it.each([
  ["linux", " ", [], "codex", "unresolved"],
  ["linux", "codex", ["/usr/local/bin/codex"], "/usr/local/bin/codex", "system_local_bin"],
  ["linux", "codex", ["/opt/codex"], "/opt/codex", "path"],
  ["linux", "codex", ["/Applications/Codex.app/Contents/Resources/codex"], "codex", "unresolved"],
  [
    "darwin",
    "codex",
    ["/home/ada/Applications/Codex.app/Contents/Resources/codex"],
    "/home/ada/Applications/Codex.app/Contents/Resources/codex",
    "desktop_app",
  ],
  ["linux", "codex-next", ["/opt/codex-next"], "/opt/codex-next", "configured_command"],
  ["linux", "codex-next", ["/home/ada/.local/bin/codex-next"], "codex-next", "configured_command"],
  ["linux", "~/tools/codex", ["/opt/codex"], "/home/ada/tools/codex", "configured_path"],
  ["win32", "tool", ["C:\\bin\\tool", "C:\\bin\\tool.CMD"], "C:\\bin\\tool.CMD", "configured_command"],
] as const)("finds on %s for %j among %j: %s", async (platform, executablePath, files, path, source) => {
  // /opt stands here twice, which the check for repeated searched paths below relies on.
  const PATH = platform === "win32" ? "C:\\bin" : "/usr/local/bin:/opt:/opt";
  const found = await resolveCodexExecutable(
    { executablePath },
    {
      platform,
      inheritedEnv: { PATH, HOME: "/home/ada", PATHEXT: ".EXE;.CMD" },
      fileExists: (candidate) => files.some((file) => file === candidate),
    },
  );
  // Found is expected only where the resulting path is among the files, so unresolved rows expect
  // false.
  expect(found).toMatchObject({ executablePath: path, source, found: files.some((file) => file === path) });
  expect(new Set(found.searchedPaths).size).toBe(found.searchedPaths.length);
});

it("gives each instance a home with our settings, and the user's sign-in only where that pays", async () => {
  const root = tempFolder();
  const env = { HOME: join(root, "ada") };
  const login = join(root, "ada/.codex/auth.json");
  mkdirSync(join(root, "ada/.codex"), { recursive: true });
  writeFileSync(login, '{"auth_mode":"chatgpt"}');
  const prepare = (change: Partial<ProviderInstance>) =>
    prepareCodexRuntimeHome({ ...CODEX, ...change }, join(root, "managed"), env);

  // Two preparations of the same home run at once, and neither may fail over what the other has
  // already made.
  const [{ runtimeHomePath: home = "", authLinked }] = await Promise.all([prepare({}), prepare({})]);
  expect([home, authLinked]).toEqual([join(root, "managed/codex/default-codex"), true]);
  expect(readdirSync(home).sort()).toEqual(["auth.json", "config.toml"]);
  // The mask drops the file type and leaves the permissions: only the owner may enter the home or
  // read its settings.
  expect([home, join(home, "config.toml")].map((path) => statSync(path).mode & 0o777)).toEqual([
    0o700, 0o600,
  ]);
  // What the program renews is the user's own.
  writeFileSync(join(home, "auth.json"), '{"auth_mode":"renewed"}');
  // Written through the home but read from the user's folder, which a copied file would not pass.
  expect(readFileSync(login, "utf8")).toContain("renewed");

  // The same home is prepared again, so the sign-in linked before has to be removed.
  expect(await prepare({ billingPreference: "api_billed" })).toMatchObject({ authLinked: false });
  expect(readdirSync(home)).toEqual(["config.toml"]);
  // Joined as it is, this id would lead out of managed/codex. The home must be a single folder
  // there with a hexadecimal name instead.
  const outside = await prepare({ id: "../../ada" });
  expect(outside.runtimeHomePath).toMatch(new RegExp(`^${join(root, "managed/codex")}/[0-9a-f]+$`));
  // Without a root the instance's own home comes back untouched, with nothing linked.
  expect(await prepareCodexRuntimeHome({ ...CODEX, runtimeHomePath: "/own" })).toEqual({
    runtimeHomePath: "/own",
    authLinked: false,
  });
});

const KEY = { secretRefs: ["api-token:openai_api_key"] };

// A key beside a sign-in is a conflict as long as the instance doesn't say who pays. With
// api_billed the key alone is enough.
it.each([
  ["signed in", {}, "chatgpt", { runtimeState: "ready", billingSource: "subscription_local_auth" }],
  ["signed out", {}, undefined, { runtimeState: "needs_auth", billingSource: "unknown" }],
  ["with a key as well", KEY, "chatgpt", { runtimeState: "failed", billingSource: "billing_conflict" }],
  [
    "paid by key",
    { ...KEY, billingPreference: "api_billed" },
    undefined,
    { runtimeState: "ready", billingSource: "api_key_secret_ref" },
  ],
  ["that isn't there", { executablePath: "~/none/codex" }, "chatgpt", { runtimeState: "not_installed" }],
  [
    "that can't be started",
    { executablePath: "~/broken/codex" },
    "chatgpt",
    { runtimeState: "not_installed" },
  ],
  ["that ends at once", { executablePath: "~/false/codex" }, "chatgpt", { runtimeState: "failed" }],
] as const)("tells the state of a program %s", async (_case, change, signedInWith, status) => {
  const home = tempFolder();
  for (const folder of [".codex", "broken", "false"]) mkdirSync(join(home, folder));
  if (signedInWith)
    writeFileSync(join(home, ".codex/auth.json"), JSON.stringify({ auth_mode: signedInWith }));
  // Exists but is empty and not executable, so starting it fails, which counts as not installed.
  writeFileSync(join(home, "broken/codex"), "");
  // Starts properly and exits with 1 before it answers anything, which counts as failed.
  writeFileSync(join(home, "false/codex"), "#!/bin/sh\nexit 1\n");
  chmodSync(join(home, "false/codex"), 0o755);
  // The change comes last, so a case can put another path in place of the installed program.
  const instance = { ...CODEX, executablePath: installCodex(home), ...change };
  // The shell's key is there in every case, yet the signed-in one must still be billed to the
  // subscription and the signed-out one still needs a sign-in.
  const options = {
    embeddedRuntimeRootPath: join(home, "managed"),
    inheritedEnv: { HOME: home, PATH: process.env.PATH, OPENAI_API_KEY: "of the shell" },
  };
  expect(await probeCodexRuntime(instance, options)).toMatchObject(status);
});

it("lists the models of a program that is there", async () => {
  const home = tempFolder();
  const options = {
    embeddedRuntimeRootPath: join(home, "managed"),
    inheritedEnv: { HOME: home, PATH: process.env.PATH },
  };
  const executablePath = installCodex(home);
  expect(await listCodexModels({ ...CODEX, executablePath }, options)).toEqual([
    { id: "gpt-a", displayName: "A" },
  ]);
  expect(await listCodexModels({ ...CODEX, executablePath: "/none/codex" }, options)).toEqual([]);
  // The second entry repeats the id "a" under another name, 7 is no record and {} has no id, so
  // two of the five remain.
  const entries = [{ id: "a" }, { model: "a" }, 7, {}, { slug: "b", display_name: "B" }];
  expect(normalizeCodexModelList({ models: entries })).toEqual([{ id: "a" }, { id: "b", displayName: "B" }]);
});

// The setting starts with 0.145.0, so 0.144.6 gets none, and neither does a greeting without a
// version.
it.each([
  [{ userAgent: "kestrune/0.144.6 (Debian 12.0.0)" }, {}],
  [{ userAgent: "kestrune/0.145.0 (Debian 12.0.0)" }, { agents: { enabled: false } }],
  [{}, {}],
])("tells a program that greets with %j of agents: %j", (greeting, settings) => {
  expect(buildAgentSettings(greeting)).toEqual(settings);
});

it("keeps the program to what the preflight demands", () => {
  const { ready, controls, failedControls } = reportControls(checkCodexManagedControls());
  // The count is exact: a control added to or taken from the checks has to change it here too.
  expect([ready, controls.length, failedControls]).toEqual([true, 11, []]);
});

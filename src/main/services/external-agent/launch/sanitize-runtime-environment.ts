import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { PROVIDER_KEY_VARIABLES, type RuntimeEnvironment } from "../runtime/resolve-billing-source.ts";

export interface SanitizedLaunch {
  readonly env: Readonly<Record<string, string>>;
  readonly strippedKeys: readonly string[];
  /** Tells launches apart. It has no value of the environment in it. */
  readonly fingerprintMaterial: Readonly<Record<string, string>>;
}

export interface LaunchEnvironment {
  /** The application's own unless another one is given. */
  readonly inheritedEnv?: RuntimeEnvironment | undefined;
  /** How the program reaches the tools of its run. */
  readonly scopedMcpEnv?: Readonly<Record<string, string>> | undefined;
}

/** They would lead a program to settings and sign-ins that aren't its instance's. */
export const RUNTIME_HOME_VARIABLES = ["CODEX_HOME", "CLAUDE_CONFIG_DIR", "CLAUDE_SECURESTORAGE_CONFIG_DIR"];

const HOME_VARIABLES = { codex: "CODEX_HOME", claude: "CLAUDE_CONFIG_DIR" } as const;

/** What a program needs to run at all, and to reach its maker. */
const PASSED_ON = [
  "PATH",
  "Path",
  "PATHEXT",
  "USER",
  "USERNAME",
  "LOGNAME",
  "SHELL",
  "TERM",
  "TMPDIR",
  "TMP",
  "TEMP",
  "LANG",
  "LC_ALL",
  "LC_CTYPE",
  "TZ",
  "XDG_RUNTIME_DIR",
  "DBUS_SESSION_BUS_ADDRESS",
  "SystemRoot",
  "SystemDrive",
  "ComSpec",
  "USERPROFILE",
  "HOMEDRIVE",
  "HOMEPATH",
  "APPDATA",
  "LOCALAPPDATA",
  "ProgramData",
  "ProgramFiles",
  "ProgramFiles(x86)",
  "HTTP_PROXY",
  "HTTPS_PROXY",
  "NO_PROXY",
  "http_proxy",
  "https_proxy",
  "no_proxy",
  "SSL_CERT_FILE",
  "SSL_CERT_DIR",
  "NODE_EXTRA_CA_CERTS",
  "HOME",
];

/** The environment of a program: little of ours, no key that it isn't to use, and the instance's own variables. */
export function sanitizeRuntimeEnvironment(
  instance: ProviderInstance,
  { inheritedEnv: source = process.env, scopedMcpEnv }: LaunchEnvironment = {},
): SanitizedLaunch {
  const { providerKind, billingPreference, runtimeHomePath, environmentOverlay } = instance;
  const env: Record<string, string> = {
    ...pickFilled(source, PASSED_ON),
    ...pickFilled(environmentOverlay, Object.keys(environmentOverlay)),
  };
  const strippedKeys: string[] = [];
  const strip = (name: string) => {
    if (!(name in env) && source[name] === undefined) return;
    strippedKeys.push(name);
    delete env[name];
  };
  for (const name of RUNTIME_HOME_VARIABLES) strip(name);
  if (runtimeHomePath) env[HOME_VARIABLES[providerKind]] = runtimeHomePath;
  Object.assign(env, scopedMcpEnv);
  for (const name of Object.values(PROVIDER_KEY_VARIABLES)) {
    const isOwn = billingPreference === "api_billed" && name === PROVIDER_KEY_VARIABLES[providerKind];
    const key = source[name];
    if (isOwn && key) env[name] = key;
    else strip(name);
  }
  return { env, strippedKeys, fingerprintMaterial: describeLaunch(instance, env) };
}

function pickFilled(source: RuntimeEnvironment, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = source[name];
      return value ? [[name, value] as const] : [];
    }),
  );
}

function describeLaunch(instance: ProviderInstance, env: Readonly<Record<string, string>>) {
  const { providerKind, executablePath = "", runtimeHomePath = "", workingDirectory = "" } = instance;
  return {
    providerKind,
    executablePath,
    runtimeHomePath,
    workingDirectory,
    billingPreference: instance.billingPreference,
    envKeys: Object.keys(env).sort().join(","),
  };
}

import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { SecretStore } from "../../../services/secrets/secret-store.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";

/** The kinds of stored secrets by the names under which plugins ask for them. */
const SECRET_KINDS = {
  "api-key": "api-token",
  "access-token": "oauth-token",
  "bearer-token": "bearer-token",
} as const;

/** The secrets for the web service that an import reads. Nothing when it reads none. */
export async function resolveCredentialsForPlugin(
  input: ImportInput,
): Promise<Record<string, string> | undefined> {
  const { source, forceReparse } = input;
  const datasourceName = toPluginName(input.datasourceName);
  if (!/^[a-z0-9-]+$/.test(datasourceName)) {
    throw new Error(
      "Invalid plugin name. Plugin names may only contain lowercase letters, numbers, and hyphens.",
    );
  }
  // Such plugins also read files that the service has exported.
  if (forceReparse || source.type !== "data") return {};
  const scope = await findCredentialScope(datasourceName);
  if (!scope) return undefined;

  const secrets = findSecretStore();
  const found: Record<string, string> = {};
  for (const [name, kind] of Object.entries(SECRET_KINDS)) {
    const secret = await secrets.fetchSecret(`${kind}:${scope}`);
    if (secret?.trim()) found[name] = secret;
  }
  if (Object.keys(found).length > 0) return found;
  throw new Error(
    `No credentials configured for plugin '${datasourceName}'. Please add your API credentials in Settings.`,
  );
}

/** Whether an import from a web service could only begin when the user has unlocked the secrets that are stored for it. */
export async function needsLockedCredentials(datasourceName: string): Promise<boolean> {
  const name = toPluginName(datasourceName);
  // Most need none, and their plugins aren't loaded for that.
  if (!DATASOURCES.some(({ id, importer }) => id === name && importer?.isRemote)) return false;
  const scope = await findCredentialScope(name);
  const secrets = findSecretStore();
  const isStored = Object.values(SECRET_KINDS).some((kind) => secrets.hasSecret(`${kind}:${scope}`));
  return isStored && secrets.isKnownToBeLocked();
}

const toPluginName = (datasourceName: string): string =>
  DATASOURCE_ALIASES.get(datasourceName) ?? datasourceName;

/** Nothing for plugins that read no web service. */
async function findCredentialScope(datasourceName: string): Promise<string | undefined> {
  const { getV2PluginRegistry } = await import("../pipeline/v2-plugin-registry.ts");
  const plugin = await getV2PluginRegistry().getPluginByDatasource(datasourceName);
  return plugin?.isRemote ? (plugin.credentialScope ?? datasourceName) : undefined;
}

function findSecretStore(): SecretStore {
  const failure =
    "Cannot resolve credentials for this plugin. Please verify your API key is configured in Settings.";
  try {
    const secrets = findService(ServiceTokens.SecretStore);
    if (secrets) return secrets;
  } catch (cause) {
    throw new Error(failure, { cause });
  }
  throw new Error(failure);
}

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
  const datasourceName = DATASOURCE_ALIASES.get(input.datasourceName) ?? input.datasourceName;
  if (!/^[a-z0-9-]+$/.test(datasourceName)) {
    throw new Error(
      "Invalid plugin name. Plugin names may only contain lowercase letters, numbers, and hyphens.",
    );
  }
  // Such plugins also read files that the service has exported.
  if (forceReparse || source.type !== "data") return {};
  const { getV2PluginRegistry } = await import("../pipeline/v2-plugin-registry.ts");
  const plugin = await getV2PluginRegistry().getPluginByDatasource(datasourceName);
  if (!plugin?.isRemote) return undefined;

  const secrets = findSecretStore();
  const scope = plugin.credentialScope ?? datasourceName;
  const found = Object.entries(SECRET_KINDS).flatMap(([name, kind]) => {
    const secret = secrets.retrieveSecret(`${kind}:${scope}`);
    return secret?.trim() ? [[name, secret] as const] : [];
  });
  if (found.length === 0) {
    throw new Error(
      `No credentials configured for plugin '${datasourceName}'. Please add your API credentials in Settings.`,
    );
  }
  return Object.fromEntries(found);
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

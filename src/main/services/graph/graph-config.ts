export interface GraphConfig {
  readonly projection: { readonly enabled: boolean };
}

export interface GraphConfigOverrides {
  readonly projection?: { readonly enabled?: boolean };
}

export function createGraphConfig({ projection }: GraphConfigOverrides = {}): GraphConfig {
  return { projection: { enabled: projection?.enabled ?? false } };
}

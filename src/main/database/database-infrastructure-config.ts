import type { QuotaLimits } from "./access/quota-enforcer.ts";

export interface DatabaseInfrastructureConfig {
  /** Folder of the application's own databases. */
  readonly appDataPath: string;
  /** Folder in which every vault has a folder for its databases. */
  readonly vaultsBasePath?: string;
  readonly maxConnections?: number;
  readonly defaultQuotaLimits?: Partial<QuotaLimits>;
  /** Milliseconds for which a look-up table's copy is trusted. */
  readonly enumCacheTTL?: number;
}

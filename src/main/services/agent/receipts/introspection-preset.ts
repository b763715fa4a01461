import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";

/** What runs did is private: no outside program may ask for it. */
export const INTROSPECTION_PRESET = {
  ...MCP_READ_PRESET,
  domain: "agent",
  surfaces: ["in-app"],
  requiresApproval: false,
} as const;

/** For receipts. The actions see to it that callers with a limited view read only their own. */
export const RECEIPT_INTROSPECTION_PRESET = {
  ...INTROSPECTION_PRESET,
  vaultScoped: true,
  dataScope: { kind: "custom" },
  tags: ["agent", "observability", "introspection", "receipts", "read"],
} as const;

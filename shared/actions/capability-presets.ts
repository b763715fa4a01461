// What most actions of a kind have in common. A definition spreads one of these and then overrides single fields.

export const MCP_READ_PRESET = {
  surfaces: ["in-app", "mcp", "cli", "internal"],
  tier: ["free"],
  sideEffectClass: "read",
  trustLevel: "sandboxed",
} as const;

export const MCP_WRITE_PRESET = { ...MCP_READ_PRESET, sideEffectClass: "write" } as const;

export const MCP_DESTRUCTIVE_PRESET = { ...MCP_READ_PRESET, sideEffectClass: "destructive" } as const;

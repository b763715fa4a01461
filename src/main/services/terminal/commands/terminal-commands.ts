export interface CommandDescription {
  /** Without the slash. */
  readonly name: string;
  readonly description: string;
  readonly example: string;
}

/** What the owner can ask the bot itself, in the order in which it is shown. */
export const TERMINAL_COMMANDS = {
  help: { name: "help", description: "Show available commands", example: "/help" },
  status: {
    name: "status",
    description: "Show bot status (uptime, model, debug, messages)",
    example: "/status",
  },
  search: { name: "search", description: "Full-text search knowledge base", example: "/search <query>" },
  model: { name: "model", description: "Select AI model via inline keyboard", example: "/model" },
  clear: { name: "clear", description: "Reset conversation thread", example: "/clear" },
  debug: { name: "debug", description: "Toggle debug mode", example: "/debug" },
} as const satisfies Record<string, CommandDescription>;

import type { CommandContext } from "./command-context.ts";
import type { CommandDescription } from "./terminal-commands.ts";

export type CommandHandler = (context: CommandContext) => Promise<void>;
/** Gets what the pressed button carries. */
export type CallbackHandler = (data: string, context: CommandContext) => Promise<void>;

export interface CommandDefinition extends CommandDescription {
  readonly handler: CommandHandler;
  /** For the buttons below the command's messages. */
  readonly callbackPrefix?: string;
  readonly callbackHandler?: CallbackHandler;
}

/** Finds who handles a command or a pressed button. */
export class CommandRouter {
  readonly #commands = new Map<string, CommandDefinition>();
  readonly #callbackHandlers = new Map<string, CallbackHandler>();
  readonly #fallthrough: CommandHandler;

  constructor(fallthrough: CommandHandler) {
    this.#fallthrough = fallthrough;
  }

  register(definition: CommandDefinition): void {
    this.#commands.set(definition.name, definition);
    const { callbackPrefix, callbackHandler } = definition;
    if (callbackPrefix && callbackHandler) this.registerCallback(callbackPrefix, callbackHandler);
  }

  registerCallback(prefix: string, handler: CallbackHandler): void {
    this.#callbackHandlers.set(prefix, handler);
  }

  async handle(context: CommandContext): Promise<void> {
    const definition = this.#commands.get(context.event.command);
    await (definition?.handler ?? this.#fallthrough)(context);
  }

  /** Whether anybody knew the button. */
  async handleCallback(data: string, context: CommandContext): Promise<boolean> {
    for (const [prefix, handler] of this.#callbackHandlers) {
      if (!data.startsWith(prefix)) continue;
      await handler(data, context);
      return true;
    }
    return false;
  }

  getCommands(): CommandDefinition[] {
    return [...this.#commands.values()];
  }

  /** For the menu that Telegram shows. */
  getTelegramCommands(): { command: string; description: string }[] {
    return this.getCommands().map(({ name, description }) => ({ command: name, description }));
  }
}

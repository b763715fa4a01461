import { type ZodType, z } from "zod";
import { NO_SPENDING_LIMITS, SpendingLimitsSchema } from "../../../../shared/agent/spending.ts";
import { DEFAULT_MEDIA_RENDERING, MediaRenderingSchema } from "./media-rendering.ts";
import type { SettingDefinition } from "./setting-definition.ts";

const definitions: readonly SettingDefinition[] = [
  {
    key: "datasourceMediaRendering",
    type: "object",
    category: "datasource",
    description: "Controls media rendering settings for datasources",
    defaultValue: DEFAULT_MEDIA_RENDERING,
    validation: always(MediaRenderingSchema, "Invalid datasource media rendering configuration"),
  },
  {
    key: "renderRawUri",
    type: "boolean",
    category: "datasource",
    description: "Shows plain addresses in blocks as links",
    defaultValue: true,
    validation: always(z.boolean(), "Invalid address rendering setting"),
  },
  {
    key: "renderBlockRefs",
    type: "boolean",
    category: "datasource",
    description: "Shows the text of referenced blocks in place of the references",
    defaultValue: true,
    validation: always(z.boolean(), "Invalid block reference rendering setting"),
  },
  {
    key: "renderAliases",
    type: "boolean",
    category: "datasource",
    description: "Shows aliases in place of the names that they stand for",
    defaultValue: true,
    validation: always(z.boolean(), "Invalid alias rendering setting"),
  },
  {
    key: "appUpdate",
    type: "object",
    category: "application",
    description: "Controls whether updates are installed automatically",
    defaultValue: { autoUpdate: false },
    validation: always(z.object({ autoUpdate: z.boolean() }), "Invalid update settings"),
  },
  {
    key: "assistantSpendingLimits",
    type: "object",
    category: "application",
    description: "Limits what the assistant may spend on models",
    defaultValue: NO_SPENDING_LIMITS,
    validation: always(SpendingLimitsSchema, "Invalid spending limits"),
  },
  {
    key: "telegramBotUserId",
    type: "number",
    category: "security",
    description: "Telegram user ID of the bot",
    defaultValue: null,
    validation: orNull(z.number().positive(), "Invalid Telegram bot user ID"),
  },
  {
    key: "terminalSetupState",
    type: "string",
    category: "security",
    description: "Terminal onboarding wizard progress state",
    defaultValue: "unconfigured",
    validation: {
      ...always(z.enum(["unconfigured", "token_only", "linked"]), "Invalid terminal setup state"),
      required: false,
    },
  },
  {
    key: "telegramOwnerUserId",
    type: "number",
    category: "security",
    description: "Telegram user ID confirmed via /link flow",
    defaultValue: null,
    validation: orNull(z.number().positive(), "Invalid Telegram owner user ID"),
  },
  {
    key: "telegramOwnerChatId",
    type: "string",
    category: "security",
    description: "Telegram chat ID for owner DM",
    defaultValue: null,
    validation: orNull(z.string(), "Invalid Telegram owner chat ID"),
  },
  {
    key: "telegramBotLinkedAt",
    type: "number",
    category: "security",
    description: "Timestamp when bot was linked to owner via /link flow",
    defaultValue: null,
    validation: orNull(z.number().positive(), "Invalid linked-at timestamp"),
  },
  {
    key: "telegramBotIdentity",
    type: "object",
    category: "security",
    description: "Bot identity (botId, username) from validated token",
    defaultValue: null,
    validation: orNull(
      z.object({ botId: z.number(), username: z.string() }),
      "Invalid Telegram bot identity",
    ),
  },
];

/** The settings that have a default and are checked, by their keys. Others can be stored too. */
export const SETTINGS_DEFINITIONS: ReadonlyMap<string, SettingDefinition> = new Map(
  definitions.map((definition) => [definition.key, definition]),
);

function always(schema: ZodType, errorMessage: string): SettingDefinition["validation"] {
  return { required: true, validate: (value) => schema.safeParse(value).success, errorMessage };
}

function orNull(schema: ZodType, errorMessage: string): SettingDefinition["validation"] {
  return { ...always(schema.nullable(), errorMessage), required: false };
}

/** Where users of model services get their keys. */
export const KEY_PAGES = {
  openai: "https://platform.openai.com/api-keys",
  gemini: "https://aistudio.google.com/apikey",
  anthropic: "https://console.anthropic.com/settings/keys",
  xai: "https://console.x.ai",
} as const;

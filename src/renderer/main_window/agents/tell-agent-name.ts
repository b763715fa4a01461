/** What a vault's agent for Telegram is called from the start, which tells nobody anything. */
const GIVEN_NAME = "Terminal Connection Agent";

export const tellAgentName = (name: string): string =>
  name === GIVEN_NAME ? "Your assistant on Telegram" : name;

/*
 * Shows a row for each service in the token list, under a heading that says what the tokens are
 * for.
 */
import { SettingGroup } from "../setting-list.tsx";
import { TokenRow } from "./token-row.tsx";
import { TOKEN_SERVICES } from "./token-services.ts";

export const ServiceTokens = () => (
  <SettingGroup title="Tokens" description="With these, Kestrune fetches your records from other services.">
    {TOKEN_SERVICES.map((service) => (
      <TokenRow key={service.id} service={service} />
    ))}
  </SettingGroup>
);

/*
 * Puts the page for outside services together: a row for each token service, then the accounts,
 * which render nothing while no provider is usable. The rows and accounts load their own data;
 * this component passes down only the service descriptions.
 */
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { Accounts } from "./accounts.tsx";
import { ConsentDialog } from "./consent-dialog.tsx";
import { TokenRow } from "./token-row.tsx";
import { TOKEN_SERVICES } from "./token-services.ts";

export const TokenSettings = () => (
  <SettingsPage
    title="Services"
    description="Accounts and tokens let Kestrune fetch your records from other services. They are kept on this computer, and only the service that they belong to ever gets them."
  >
    <SettingGroup title="Tokens">
      {TOKEN_SERVICES.map((service) => (
        <TokenRow key={service.id} service={service} />
      ))}
    </SettingGroup>
    <Accounts />
    <ConsentDialog />
  </SettingsPage>
);

import { SettingsPage } from "../setting-list.tsx";
import { Accounts } from "../tokens/accounts.tsx";
import { ConsentDialog } from "../tokens/consent-dialog.tsx";
import { ServiceTokens } from "../tokens/service-tokens.tsx";
import { AiPrograms } from "./ai-programs.tsx";
import { TelegramSettings } from "./telegram/telegram-settings.tsx";

export const ConnectionSettings = () => (
  <SettingsPage
    title="Connections"
    description="What Kestrune exchanges with other programs and services. Keys and tokens are kept on this computer, and only the service that they belong to ever gets them."
  >
    <TelegramSettings />
    <AiPrograms />
    <ServiceTokens />
    <Accounts />
    <ConsentDialog />
  </SettingsPage>
);

import { SettingsPage } from "../setting-list.tsx";
import { Accounts } from "../tokens/accounts.tsx";
import { ServiceTokens } from "../tokens/service-tokens.tsx";
import { WayBack } from "../way-back.tsx";
import { AiPrograms } from "./ai-programs.tsx";
import { OutsideAssistants } from "./outside-assistants/outside-assistants.tsx";
import { TelegramSettings } from "./telegram/telegram-settings.tsx";

export const ConnectionSettings = () => (
  <SettingsPage
    title="Connections"
    description="What Kestrune exchanges with other programs and services. Keys and tokens are kept on this computer, and only the service that they belong to ever gets them."
  >
    <WayBack />
    <TelegramSettings />
    <OutsideAssistants />
    <AiPrograms />
    <ServiceTokens />
    <Accounts />
  </SettingsPage>
);

/*
 * Puts together the page for models: the services with their keys, then what runs on this
 * computer, then the list of all models. It keeps no state itself; the server's row and the list
 * meet through a shared query key.
 */
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { MODEL_SERVICES } from "../tokens/model-services.ts";
import { TokenRow } from "../tokens/token-row.tsx";
import { WayBack } from "../way-back.tsx";
import { LocalGemma } from "./local-gemma.tsx";
import { LocalServer } from "./local-server.tsx";
import { LocalUtilityGgufPicker } from "./local-utility-gguf-picker.tsx";
import { ModelList } from "./model-list.tsx";

/**
 * The list has to stay last. When it is empty, it tells the reader to choose a model's file
 * “above”, which means the group before it.
 */
export const ModelSettings = () => (
  <SettingsPage
    title="Models"
    description="Language models answer questions and do small text tasks. They run at a service for which you have a key, or on this computer."
  >
    <WayBack />
    <SettingGroup
      title="On the internet"
      description="Each service takes a key of your own. What you ask, and what is read for it, goes to the service whose model you use."
    >
      {MODEL_SERVICES.map((service) => (
        <TokenRow key={service.id} service={service} />
      ))}
    </SettingGroup>
    <SettingGroup
      title="On this computer"
      description="Nothing leaves it for a model that runs here, and its answers cost nothing."
    >
      <LocalServer />
      <LocalGemma />
      <LocalUtilityGgufPicker />
    </SettingGroup>
    <ModelList />
  </SettingsPage>
);

import { Screen } from "../primitives/screen.tsx";

export default function SettingsScreen() {
  return <Screen title="Settings">{null}</Screen>;
}

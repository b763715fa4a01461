import { Screen } from "../primitives/screen.tsx";

export default function SourcesScreen() {
  return <Screen title="Sources">{null}</Screen>;
}

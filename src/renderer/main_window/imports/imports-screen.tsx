import { Screen } from "../primitives/screen.tsx";

export default function ImportsScreen() {
  return <Screen title="Imports">{null}</Screen>;
}

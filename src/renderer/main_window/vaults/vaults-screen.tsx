import { Screen } from "../primitives/screen.tsx";

export default function VaultsScreen() {
  return <Screen title="Vaults">{null}</Screen>;
}

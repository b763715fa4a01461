/** "Ann Lee (ann@x.org)", or as much of it as is known. */
export function writePerson(name: string, address: string): string {
  const isNamed = name !== "" && name.toLowerCase() !== address.toLowerCase();
  if (!isNamed) return address;
  return address ? `${name} (${address})` : name;
}

import { BlockList, isIP, isIPv4 } from 'node:net';

/** Networks that are private, reserved, or meant for examples. */
const closedNetworks = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4],
] as const) {
  closedNetworks.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
  ['2001:db8::', 32],
] as const) {
  closedNetworks.addSubnet(network, prefix, 'ipv6');
}

/** These hold an IPv4 address, or stand for the machine itself. */
const closedPrefixes = /^(::|64:ff9b:|2002:)/;

/** Whether the text is an IP address that the internet reaches. A host name never is one. */
export function publicWebAddress(address: string): boolean {
  const [, mapped = address] = /^::ffff:([\d.]+)$/i.exec(address) ?? [];
  if (isIPv4(mapped)) return !closedNetworks.check(mapped, 'ipv4');
  // An IPv6 address has many spellings, and the tests know only the shortest.
  const shortest = isIP(address) === 6 ? URL.parse(`http://[${address}]`)?.hostname.slice(1, -1) : undefined;
  return shortest !== undefined && !closedPrefixes.test(shortest) && !closedNetworks.check(shortest, 'ipv6');
}

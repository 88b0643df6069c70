/** The path of a file below a directory; the name may lead through further ones ("sniffer/state"). */
export function fileInDir(directory: string, name: string): string {
  return `${directory}/${name}`;
}

/** "512 B", "1.5 KB", "20 KB": exact for small sizes, three digits at most until gigabytes end the scale. */
export function formatByteSize(bytes: number): string {
  const units = ["B", "KB", "MB", "GB"];
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < units.length - 1) {
    value /= 1024;
    unit++;
  }
  return `${value.toFixed(unit > 0 && value < 10 ? 1 : 0)} ${units[unit]}`;
}

/** "1 KB", "15.3 MB", "120 GB", as file lists show it: anything that isn't empty has at least 1 KB. */
export function formatFileSize(bytes: number): string {
  for (const [unit, size] of [["GB", 1024 ** 3] as const, ["MB", 1024 ** 2] as const]) {
    if (bytes < size) continue;
    const value = bytes / size;
    return `${value.toFixed(value >= 100 ? 0 : 1)} ${unit}`;
  }
  return `${Math.ceil(Math.max(bytes, 0) / 1024)} KB`;
}

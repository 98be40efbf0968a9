// A simple line diff with the textbook algorithm. The page's own diff is checked and measured against it.

/** Returns each row as its type, line number and text. */
export function plainLineDiff(oldLines: string[], newLines: string[]): string[] {
  const table = Array.from({ length: oldLines.length + 1 }, () => new Array<number>(newLines.length + 1).fill(0));
  for (let i = 1; i <= oldLines.length; i++) {
    const [above, row] = [table[i - 1]!, table[i]!];
    for (let j = 1; j <= newLines.length; j++)
      row[j] = oldLines[i - 1] === newLines[j - 1] ? above[j - 1]! + 1 : Math.max(above[j]!, row[j - 1]!);
  }
  const rows: string[] = [];
  for (let i = oldLines.length, j = newLines.length; i > 0 || j > 0;) {
    if (i > 0 && j > 0 && oldLines[i - 1] === newLines[j - 1]) {
      rows.push(`ctx ${j} ${newLines[--j]}`);
      i--;
    } else if (j > 0 && (i === 0 || table[i]![j - 1]! >= table[i - 1]![j]!)) rows.push(`add ${j} ${newLines[--j]}`);
    else rows.push(`del ${i} ${oldLines[--i]}`);
  }
  return rows.reverse();
}

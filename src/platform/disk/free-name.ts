/** The name, or the same with a number, that nothing has yet: two files called report.pdf stay two. */
export async function freeName(name: string, isTaken: (name: string) => Promise<boolean>): Promise<string> {
  const dot = name.lastIndexOf('.') > 0 ? name.lastIndexOf('.') : name.length;
  let free = name;
  for (let n = 1; await isTaken(free); n++) free = `${name.slice(0, dot)}(${n})${name.slice(dot)}`;
  return free;
}

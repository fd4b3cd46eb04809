export type Measure = (round: number) => Promise<number>;

/** Returns each measurement's median. Alternates between them, so that machine load affects all alike. */
export async function measureMedians<const Measures extends readonly Measure[]>(
  rounds: number,
  measures: Measures,
): Promise<{ [Index in keyof Measures]: number }> {
  const times = measures.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, measure] of measures.entries()) times[index]!.push(await measure(round));
  }
  return times.map((all) => all.sort((left, right) => left - right)[rounds >> 1]) as never;
}

/**
 * For the environment of children that decode photos. On Linux, each of their threads would keep the memory of the
 * largest photos it has read, all day long. With two heaps for all threads, half as much stays, and no decode is
 * slower. Other systems don't know the setting.
 */
export const SHARED_HEAPS = { MALLOC_ARENA_MAX: '2' };

import type { RawDecodeSource, RawDenoiseMode, RawWbMode } from '#shared/editor-types';

export async function setRawDecodeSource(_source: RawDecodeSource) {}

export async function setRawWbMode(_mode: RawWbMode) {}

/** Develops the temperature and tint sliders into the pixels when they moved. */
export async function syncRawKelvinDecode() {}

export async function setRawLensCorrect(_enabled: boolean) {}

export async function setRawDenoiseMode(_mode: RawDenoiseMode) {}

import sharp from 'sharp';

// It would hold the files open that tests have looked at, and Windows lets nobody remove those.
sharp.cache(false);

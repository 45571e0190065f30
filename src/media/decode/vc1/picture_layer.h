// What an application that parses the picture headers of VC-1 sends beside the picture parameters.
#pragma once

#include "media/decode/picture_parameters.h"

namespace Media {

struct SVc1ExtensionRecord {
    uint8_t bytes[12];
};

// The picture layer holds until the next record comes.
struct SVc1PictureLayer {
    // Reads the application's record of the picture layer. False when there is none.
    bool Parse(const SVc1ExtensionRecord* record, const SMpegPicture& picture);

    // Whether a frame is an I or BI picture.
    bool IsIntraFrame() const { return pictureType == 0 || pictureType == 3; }
    // Whether the picture is a copy of its forward reference.
    bool IsSkipped(const SPicture& picture) const { return !picture.IsField() && pictureType == 4; }
    // Which of two fields a predicted field with one reference refers to.
    bool GetReferenceFieldPolarity(const SPicture& picture) const;
    // Whether a bidirectional picture finds vectors in its backward reference.
    bool HasPredictedAnchor(const SPicture& picture) const {
        return picture.IsBidirectional() &&
               anchorCodings[picture.IsBottomField()] == EPictureCoding::Predicted;
    }

    uint8_t scaleFactor = 0;
    uint8_t quantiser = 0;
    uint8_t alternateQuantiser = 0;
    uint8_t frameCodingMode = 0; // fields from 2 on
    // For a frame the types are I, P, B, BI and skipped; for two fields I/I, I/P, P/I, P/P, B/B,
    // B/BI, BI/B and BI/BI.
    uint8_t pictureType = 0;
    uint8_t conditionalOverlap = 0;
    uint8_t quantiserKinds = 0; // uniform, and above it half steps
    uint8_t alternateQuantiserConfiguration = 0;
    uint8_t alternateQuantiserEdges = 0;
    uint8_t vectorRange = 0;
    uint8_t differentialVectorRange = 0;
    uint8_t forwardDistance = 0;
    uint8_t backwardDistance = 0;
    bool hasTwoReferences = false;
    bool referenceField = false;
    bool switchesFourVectors = false;
    uint8_t vectorMode = 0;
    uint8_t blockPatternTable = 0;
    uint8_t dcTable = 0;
    uint8_t chromaAcTable = 0;
    uint8_t lumaAcTable = 0;
    uint8_t macroblockModeTable = 0;
    uint8_t transformType = 0;       // bit 0: one for the whole frame; above it: which
    uint8_t vectorPatternTables = 0; // for two vectors, and above it for four
    uint8_t vectorTable = 0;
    uint8_t rawBitplanes = 0;
    bool hasBitplanes = false;

    // The codings of the last picture that others may refer to, by field; a frame counts as the top
    // field.
    std::array<EPictureCoding, 2> anchorCodings{};
    bool wasAnchorTopFieldFirst = false;
};

} // namespace Media

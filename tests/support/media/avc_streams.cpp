#include "support/media/avc_streams.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>

#include "simulator/media/software_decoder.h"

using namespace sim;

namespace {

// Shapes that move against each other, so that vectors point everywhere, and noise that doesn't.
void Draw(const x264_picture_t& picture, uint32_t width, uint32_t height, uint32_t time,
    bool isNoise, bool isPartlyStill, std::mt19937& random) {
    for (int plane = 0; plane < picture.img.i_plane; ++plane) {
        const uint32_t shift = plane > 0;
        for (uint32_t y = 0; y < height >> shift; ++y) {
            for (uint32_t x = 0; x < width >> shift; ++x) {
                const double u = x << shift, v = y << shift;
                const double now = isPartlyStill && int(u) / 16 % 2 ? 0 : time;
                const double near = std::sin((u - 3.0 * now) / 5) * std::cos((v + 2.0 * now) / 7);
                const double far = std::sin((u + v + 1.5 * now) / (11 + plane));
                picture.img.plane[plane][y * picture.img.i_stride[plane] + x] =
                    isNoise ? random() : uint8_t(128 + 60 * near + 50 * far + random() % 8);
            }
        }
    }
}

bool IsReference(const SAvcUnits& picture) {
    return picture.back()[0] >> 5;
}

// Whole order counts, of which the encoder writes the lower bits.
class COrderCounter {
public:
    void Begin(const SAvcSequence& sequence) { limit_ = 1 << sequence.log2MaxOrderCount; }
    int32_t Next(const SAvcSliceHeader& header) {
        if (header.IsIdr())
            last_ = 0;
        const int32_t step = (int32_t(header.orderCount) - last_) & (limit_ - 1);
        return last_ += step < limit_ / 2 ? step : step - limit_;
    }

private:
    int32_t limit_ = 0;
    int32_t last_ = 0;
};

struct SChanges {
    std::function<void(SAvcSequence&)> changeSequence;
    std::function<void(SAvcPictureSet&)> changeSet;
    std::function<void(SAvcSliceHeader&, size_t picture)> changeSlice;
};

// The same macroblocks behind other headers.
SAvcStream Rewrite(const SAvcStream& stream, const SChanges& changes) {
    SAvcStream rewritten;
    SAvcSequence oldSequence, sequence;
    SAvcPictureSet oldSet, set;
    for (size_t i = 0; i < stream.size(); ++i) {
        SAvcUnits& picture = rewritten.emplace_back();
        for (const std::vector<uint8_t>& packed : stream[i]) {
            const std::vector<uint8_t> unit = Unescape(packed);
            const auto kind = EAvcUnit(unit[0] & 31);
            CBitWriter bits;
            if (kind == EAvcUnit::SequenceSet) {
                oldSequence = sequence = ReadAvcSequence(unit);
                changes.changeSequence(sequence);
                bits = WriteAvcSequence(sequence);
            } else if (kind == EAvcUnit::PictureSet) {
                oldSet = set = ReadAvcPictureSet(unit);
                if (changes.changeSet)
                    changes.changeSet(set);
                bits = WriteAvcPictureSet(set);
            } else if (kind == EAvcUnit::Slice || kind == EAvcUnit::IdrSlice) {
                uint32_t size;
                SAvcSliceHeader header = ReadAvcSliceHeader(unit, oldSequence, oldSet, size);
                changes.changeSlice(header, i);
                bits = WriteAvcSliceHeader(header, sequence, set);
                if (set.isCabac) {
                    bits.AlignWithOnes();
                    size = (size + 7) / 8 * 8;
                }
                bits.Append(std::span(unit).subspan(1 + size / 8), size % 8);
            } else {
                continue;
            }
            std::vector<uint8_t> bytes;
            AppendAvcUnit(bytes, bits.Bytes());
            picture.emplace_back(bytes.begin() + 4, bytes.end());
        }
    }
    return rewritten;
}

} // namespace

SAvcStream EncodeAvc(uint32_t width, uint32_t height, uint32_t frameCount,
    const std::function<void(x264_param_t&)>& wish, uint32_t seed, uint32_t noiseAt,
    bool isPartlyStill) {
    x264_param_t wishes;
    x264_param_default(&wishes);
    wishes.i_width = width;
    wishes.i_height = height;
    wishes.i_log_level = X264_LOG_NONE;
    wishes.i_threads = 1;
    wishes.i_sync_lookahead = 0;
    wishes.rc.i_lookahead = 4;
    wishes.rc.i_rc_method = X264_RC_CQP;
    wishes.rc.i_qp_constant = 28;
    wishes.i_scenecut_threshold = 0;
    wishes.i_bframe_adaptive = X264_B_ADAPT_NONE;
    if (wish)
        wish(wishes);
    x264_t* encoder = x264_encoder_open(&wishes);
    x264_picture_t in, out;
    x264_picture_alloc(&in, wishes.i_csp, width, height);
    std::mt19937 random(seed);
    SAvcStream stream;
    for (uint32_t time = 0; time < frameCount || x264_encoder_delayed_frames(encoder); ++time) {
        Draw(in, width, height, time, time == noiseAt, isPartlyStill, random);
        in.i_pts = time;
        x264_nal_t* units;
        int count;
        if (x264_encoder_encode(encoder, &units, &count, time < frameCount ? &in : nullptr, &out) <=
            0)
            continue;
        SAvcUnits& picture = stream.emplace_back();
        for (const x264_nal_t& unit : std::span(units, count))
            picture.emplace_back(
                unit.p_payload + (unit.b_long_startcode ? 4 : 3), unit.p_payload + unit.i_payload);
    }
    x264_picture_clean(&in);
    x264_encoder_close(encoder);
    return stream;
}

SAvcStream MakeFields(const SAvcStream& stream) {
    constexpr uint32_t kMostReferences = 16;
    uint32_t frameCount = 0; // references so far
    bool isReference = true;
    COrderCounter order;
    int32_t firstFieldCount = 0;
    size_t current = ~size_t{0};
    const auto changeSequence = [&](SAvcSequence& sequence) {
        order.Begin(sequence);
        sequence.heightInMbs *= 2;
        sequence.hasFramesOnly = false;
        sequence.log2MaxFrameNum = sequence.log2MaxOrderCount = 16;
        sequence.referenceCount = kMostReferences;
    };
    const auto changeSlice = [&](SAvcSliceHeader& header, size_t picture) {
        const bool isSecond = picture % 2;
        if (!isSecond && picture != current) {
            const auto refers = [&](size_t i) {
                return i < stream.size() && IsReference(stream[i]);
            };
            frameCount += picture && isReference;
            isReference = refers(picture) || refers(picture + 1);
        }
        current = picture;
        const int32_t count = order.Next(header);
        if (!isSecond)
            firstFieldCount = count;
        header.isField = true;
        header.isBottom = isSecond;
        header.isReference = isReference;
        header.frameNum = frameCount;
        // Decoders differ where a second field is shown before the first.
        header.orderCount = (count < firstFieldCount ? firstFieldCount + 1 : count) & 0xFFFF;
        header.modifications = {};
        header.markings.clear();
        // Temporal prediction needs all that the other picture's vectors refer to. From three
        // entries on, their number makes no difference to the macroblocks.
        const uint32_t fieldCount = 2 * frameCount + (isSecond && isReference);
        if (header.counts[0] > 2)
            header.counts[0] = fieldCount;
        header.isSpatialDirect |= header.counts[0] < fieldCount;
        // The software decoder reads wrong vectors where they are those of the same frame's first
        // field, so list 1 begins with the frame before.
        if (isSecond && isReference && header.type == EAvcSlice::B)
            header.modifications[1] = {{0, 1}};
    };
    return Rewrite(stream, {changeSequence, {}, changeSlice});
}

SAvcStream MixFieldsAndFrames(
    const SAvcStream& ofFields, const SAvcStream& ofFrames, uint32_t seed) {
    const auto rewrite = [](const SAvcStream& stream, bool isField) {
        const auto changeSequence = [&](SAvcSequence& sequence) {
            sequence.heightInMbs <<= isField;
            sequence.orderCountType = 0;
            sequence.hasFramesOnly = false;
            sequence.log2MaxFrameNum = sequence.log2MaxOrderCount = sequence.referenceCount = 16;
        };
        const auto changeSet = [&](SAvcPictureSet& set) {
            set.id = isField;
            set.hasBottomOrder = true;
        };
        const auto changeSlice = [&](SAvcSliceHeader& header, size_t picture) {
            const uint32_t frame = picture >> isField;
            const bool isSecond = isField && picture % 2;
            header.pictureSet = header.isField = isField;
            header.isBottom = isSecond;
            header.isReference = true;
            header.frameNum = frame;
            // Every other frame is shown before the one that comes first.
            const uint32_t place = frame % 2 ? frame + 1 : std::max(frame, 1u) - 1;
            header.orderCount = 8 * place + isSecond;
            header.bottomOrderDelta = 1;
            header.modifications = {};
            header.markings.clear();
            // As for fields alone, above.
            const uint32_t count = isField ? 2 * frame + isSecond : frame;
            if (header.counts[0] > 2)
                header.counts[0] = count;
            header.isSpatialDirect |= header.counts[0] < count;
            if (isSecond && header.type == EAvcSlice::B)
                header.modifications[1] = {{0, 1}};
        };
        return Rewrite(stream, {changeSequence, changeSet, changeSlice});
    };
    const std::array streams{rewrite(ofFrames, false), rewrite(ofFields, true)};
    std::mt19937 random(seed);
    SAvcStream mixed;
    for (size_t frame = 0; frame < streams[0].size() && 2 * frame + 1 < streams[1].size();
         ++frame) {
        const bool isField = random() % 2;
        const auto first = streams[isField].begin() + (frame << isField);
        mixed.insert(mixed.end(), first, first + 1 + isField);
    }
    // The sets of both come first.
    for (const SAvcStream& stream : streams) {
        const auto isSet = [](const auto& unit) { return (unit[0] & 31) >= 7; };
        std::ranges::copy_if(stream[0], std::inserter(mixed[0], mixed[0].begin()), isSet);
    }
    return mixed;
}

SAvcStream CountAnewAtKeyFrames(const SAvcStream& stream) {
    constexpr uint32_t kForgetAll = 5, kCount = 40;
    uint32_t lastFrameNum = 0;
    const auto changeSequence = [](SAvcSequence& sequence) { sequence.log2MaxOrderCount = 16; };
    const auto changeSlice = [&](SAvcSliceHeader& header, size_t picture) {
        if (header.IsIdr() && picture) {
            header.unit = EAvcUnit::Slice;
            header.frameNum = lastFrameNum + 1;
            header.orderCount = kCount;
            header.markings = {{kForgetAll}};
        } else if (header.isReference) {
            lastFrameNum = header.frameNum;
        }
    };
    return Rewrite(stream, {changeSequence, {}, changeSlice});
}

SAvcStream CountFromOffsets(const SAvcStream& stream) {
    constexpr int32_t kOffsetToBottom = 6;
    COrderCounter order;
    const auto changeSequence = [&](SAvcSequence& sequence) {
        order.Begin(sequence);
        sequence.orderCountType = 1;
        sequence.offsetToBottom = kOffsetToBottom;
    };
    const auto changeSet = [](SAvcPictureSet& set) { set.hasBottomOrder = false; };
    const auto changeSlice = [&](SAvcSliceHeader& header, size_t) {
        header.orderDeltas[0] = order.Next(header);
    };
    return Rewrite(stream, {changeSequence, changeSet, changeSlice});
}

SAvcStream KeepForLongTerm(const SAvcStream& stream, uint32_t seed) {
    enum : uint32_t { kForget = 1, kKeep = 3, kAllow = 4, kKeepItself = 6 };
    constexpr uint32_t kMostKept = 6;
    // The simulated engine needs a place of its own to say that a frame has become one later.
    const bool keepsEarlierOnes = seed % 2;
    const uint32_t most = keepsEarlierOnes ? 15 : 16;
    std::mt19937 random(seed);
    std::vector<uint32_t> shortTerm; // by frame number, the last one last
    uint32_t longTermCount = 0;
    size_t current = ~size_t{0};
    std::vector<SAvcSliceHeader::SStep> markings;
    uint32_t referenceCount = 0; // of the picture
    bool hasForgotten = false;   // what vectors of others may refer to
    uint32_t frameNum = 0;       // which the encoder counts in fewer bits
    uint32_t frameNumMask = 0;

    const auto begin = [&](const SAvcSliceHeader& header) {
        frameNum += (header.frameNum - frameNum) & frameNumMask;
        if (header.IsIdr()) {
            shortTerm.clear();
            longTermCount = frameNum = 0;
            hasForgotten = false;
        }
        referenceCount = shortTerm.size() + longTermCount;
        markings.clear();
        if (!header.isReference)
            return;
        const bool keeps = !header.IsIdr() && longTermCount < kMostKept && random() % 2;
        const auto distanceTo = [&](uint32_t other) { return frameNum - other - 1; };
        // The oldest one has to go, which nobody need say beside nothing else.
        if (referenceCount == most) {
            if (keeps)
                markings.push_back({kForget, distanceTo(shortTerm.front())});
            shortTerm.erase(shortTerm.begin());
            hasForgotten = true;
        }
        if (keeps)
            markings.push_back({kAllow, most});
        if (keeps && keepsEarlierOnes && !shortTerm.empty() && random() % 2) {
            // Most often the last one: those that are decoded next take vectors from it.
            const size_t back = random() % 2 ? 1 : 1 + random() % shortTerm.size();
            const auto kept = shortTerm.end() - back;
            markings.push_back({kKeep, distanceTo(*kept), longTermCount++});
            shortTerm.erase(kept);
        } else if (keeps) {
            markings.push_back({kKeepItself, longTermCount++});
            return;
        }
        shortTerm.push_back(frameNum);
    };
    const auto changeSequence = [&](SAvcSequence& sequence) {
        frameNumMask = (1 << sequence.log2MaxFrameNum) - 1;
        sequence.log2MaxFrameNum = 16;
        sequence.referenceCount = most;
    };
    const auto changeSlice = [&](SAvcSliceHeader& header, size_t picture) {
        if (std::exchange(current, picture) != picture)
            begin(header);
        header.frameNum = frameNum;
        header.modifications = {};
        header.markings = markings;
        // As for fields, above.
        if (header.counts[0] > 2)
            header.counts[0] = referenceCount;
        header.isSpatialDirect |= hasForgotten || header.counts[0] < referenceCount;
    };
    return Rewrite(stream, {changeSequence, {}, changeSlice});
}

SAvcStream EncodeAvcByChance(uint32_t seed) {
    std::mt19937 random(seed);
    const auto upTo = [&](uint32_t most) { return int(random() % (most + 1)); };
    const bool isInterlaced = upTo(2) == 0, isField = !isInterlaced && upTo(1);
    const bool hasLongTerm = !isField && seed % 3 == 0;
    const uint32_t width = 16 * (2 + upTo(3)), units = 1 + upTo(2);
    const bool isMixed = isField && upTo(1), isGrey = upTo(4) == 0;
    const auto wish = [&](x264_param_t& wishes) {
        wishes.b_interlaced = isInterlaced;
        wishes.b_tff = upTo(1);
        wishes.b_cabac = !isField && upTo(1);
        wishes.i_bframe = upTo(5);
        wishes.i_bframe_pyramid = upTo(2);
        wishes.i_frame_reference = 1 + upTo(isField ? 5 : 11);
        wishes.i_keyint_max = isField || upTo(1) ? X264_KEYINT_MAX_INFINITE : 5 + upTo(8);
        wishes.b_open_gop = upTo(1);
        wishes.i_slice_count = 1 + upTo(3);
        wishes.i_cqm_preset = upTo(1);
        wishes.b_constrained_intra = upTo(3) == 0;
        wishes.b_deblocking_filter = upTo(3) > 0;
        wishes.i_deblocking_filter_alphac0 = upTo(8) - 4;
        wishes.i_deblocking_filter_beta = upTo(8) - 4;
        wishes.rc.i_qp_constant = 10 + upTo(34);
        wishes.analyse.i_chroma_qp_offset = upTo(12) - 6;
        wishes.analyse.i_direct_mv_pred = upTo(3);
        wishes.analyse.b_weighted_bipred = upTo(1);
        wishes.analyse.i_weighted_pred = isField || hasLongTerm ? X264_WEIGHTP_NONE : upTo(2);
        wishes.analyse.b_transform_8x8 = upTo(1);
        wishes.analyse.i_subpel_refine = 1 + upTo(7);
        wishes.analyse.intra = wishes.analyse.inter = ~0u;
        wishes.i_csp = isGrey ? X264_CSP_I400 : X264_CSP_I420;
    };
    const uint32_t frames = hasLongTerm ? 12 + upTo(16) : 6 + 2 * upTo(5);
    // What stands still beside what moves is predicted otherwise from long-term references.
    const SAvcStream stream =
        EncodeAvc(width, (isInterlaced ? 32 : 16) * units, frames, wish, seed, ~0u, hasLongTerm);
    if (isMixed)
        return MixFieldsAndFrames(
            stream, EncodeAvc(width, 32 * units, frames / 2, wish, seed), seed);
    return isField ? MakeFields(stream) : hasLongTerm ? KeepForLongTerm(stream, seed) : stream;
}

std::vector<SAvcImage> DecodePlainly(const SAvcStream& stream) {
    CSoftwareDecoder decoder(ESoftwareCodec::Avc);
    std::vector<SAvcImage> images;
    for (const SAvcUnits& units : stream) {
        std::vector<uint8_t> bytes;
        for (const std::vector<uint8_t>& unit : units) {
            bytes.insert(bytes.end(), {0, 0, 0, 1});
            bytes.insert(bytes.end(), unit.begin(), unit.end());
        }
        const SPicturePlanes picture = decoder.Decode(bytes);
        SAvcImage& image = images.emplace_back();
        if (picture.planes.empty())
            continue;
        image.width = picture.planes[0].width;
        image.height = picture.planes[0].height;
        for (uint32_t y = 0; y < image.height; ++y)
            image.pixels.insert(image.pixels.end(), picture.planes[0].Row(y),
                picture.planes[0].Row(y) + image.width);
        for (uint32_t y = 0; y < image.height / 2; ++y) {
            for (uint32_t x = 0; x < image.width; ++x)
                image.pixels.push_back(picture.planes[1 + x % 2].Row(y)[x / 2]);
        }
    }
    return images;
}
